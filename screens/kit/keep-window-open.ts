/** What a page does with edits that aren't saved yet. */
export interface Guarded {
  hasUnsavedEdits(): boolean;
  /** Saves, and asks the seller when that fails. Answers whether they leave. */
  mayLeave(): Promise<boolean>;
  /** The page closes. */
  end(): void;
}

/**
 * Keeps the window open while there are unsaved edits. It closes when they are saved, or when the seller agrees to
 * leave without saving. Returns the function that ends this.
 */
export function guardWindow(edits: Guarded): () => void {
  let leaving = false;

  async function holdBack(event: Event): Promise<void> {
    if (!leaving && !edits.hasUnsavedEdits()) return;
    event.preventDefault();
    if (leaving) return;
    leaving = true;
    if (await edits.mayLeave()) {
      release();
      edits.end();
      window.close();
    }
    leaving = false;
  }

  function release(): void {
    window.removeEventListener('beforeunload', holdBack);
    window.removeEventListener('pagehide', edits.end);
  }

  window.addEventListener('beforeunload', holdBack);
  window.addEventListener('pagehide', edits.end);
  return release;
}
