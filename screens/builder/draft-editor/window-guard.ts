import type { DraftEditor } from './index.ts';

/**
 * Holds the window back while the draft has unsaved edits. It closes once they are saved, or when the seller goes
 * without them. Returns the function that takes the guard away.
 */
export function guardWindow(editor: DraftEditor): () => void {
  let leaving = false;

  async function leave(go: () => void): Promise<void> {
    if (leaving) return;
    leaving = true;
    if (await editor.mayLeave()) {
      release();
      editor.end();
      go();
    }
    leaving = false;
  }

  function holdBack(event: Event): void {
    if (!leaving && !editor.hasUnsavedEdits()) return;
    event.preventDefault();
    void leave(() => window.close());
  }

  /** The browser would ask for a reload as it does for closing. */
  function holdReload(event: KeyboardEvent): void {
    const reload = event.key === 'F5' || (event.ctrlKey && event.key.toLowerCase() === 'r');
    if (!reload || !editor.hasUnsavedEdits()) return;
    event.preventDefault();
    void leave(() => location.reload());
  }

  function release(): void {
    window.removeEventListener('beforeunload', holdBack);
    window.removeEventListener('keydown', holdReload);
    window.removeEventListener('pagehide', editor.end);
  }

  window.addEventListener('beforeunload', holdBack);
  window.addEventListener('keydown', holdReload);
  window.addEventListener('pagehide', editor.end);
  return release;
}
