import { useEffect, useState, useSyncExternalStore } from 'react';
import type { Ask } from '../kit/actions/index.ts';
import { createDraftEditor, type DraftEditor, type EditorState, guardWindow } from './draft-editor/index.ts';

/** The page's editor for as long as the page is on show, and what it shows. */
export function useDraftEditor(ask: Ask): [DraftEditor, EditorState] {
  const [editor] = useState(() => createDraftEditor(ask));
  const state = useSyncExternalStore(editor.subscribe, editor.state);
  useEffect(() => {
    void editor.start();
    const release = guardWindow(editor);
    return () => {
      release();
      editor.end();
    };
  }, [editor]);
  return [editor, state];
}
