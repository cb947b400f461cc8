import { useEffect, useState, useSyncExternalStore } from 'react';
import {
  createDraftEditor,
  type DraftEditor,
  type EditorServices,
  type EditorState,
  guardWindow,
} from './draft-editor/index.ts';

/** The page's editor for as long as the page is on show, and what it shows. */
export function useDraftEditor(services: EditorServices): [DraftEditor, EditorState] {
  const [editor] = useState(() => createDraftEditor(services));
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
