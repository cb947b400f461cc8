import type { DraftEditor } from './index.ts';

/**
 * Holds the window back while the draft has unsaved edits. It closes once they are saved, or when the seller goes
 * without them. Returns the function that takes the guard away.
 */
export function guardWindow(editor: DraftEditor): () => void {
  let leaving = false;

  async function holdBack(event: Event): Promise<void> {
    if (!leaving && !editor.hasUnsavedEdits()) return;
    event.preventDefault();
    if (leaving) return;
    leaving = true;
    if (await editor.mayLeave()) {
      release();
      editor.end();
      window.close();
    }
    leaving = false;
  }

  function release(): void {
    window.removeEventListener('beforeunload', holdBack);
    window.removeEventListener('pagehide', editor.end);
  }

  window.addEventListener('beforeunload', holdBack);
  window.addEventListener('pagehide', editor.end);
  return release;
}
