import type { DraftEditor } from './index.ts';

/**
 * Keeps the window open while the draft has unsaved edits. It closes when they are saved, or when the seller agrees to
 * leave without saving. Returns the function that ends this.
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
