import { useEffect, useState, useSyncExternalStore } from 'react';
import type { Ask } from '../kit/actions/index.ts';
import { guardWindow } from '../kit/keep-window-open.ts';
import { createDraftEditor, type DraftEditor, type EditorState } from './draft-editor/index.ts';

/** The editor of the builder page while it is open, and what the page shows. Without an id, it opens the last draft. */
export function useDraftEditor(ask: Ask, id?: string): [DraftEditor, EditorState] {
  const [editor] = useState(() => createDraftEditor(ask));
  const state = useSyncExternalStore(editor.subscribe, editor.state);
  useEffect(() => {
    void editor.start(id);
    const release = guardWindow(editor);
    return () => {
      release();
      editor.end();
    };
  }, [editor, id]);
  return [editor, state];
}
