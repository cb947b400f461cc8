import { useEffect, useState, useSyncExternalStore } from 'react';
import type { Ask } from '../kit/actions/index.ts';
import { guardWindow } from '../kit/keep-window-open.ts';
import { startPolling } from '../kit/polling.ts';
import { createDraftEditor, type DraftEditor, type EditorState } from './draft-editor/index.ts';
import { isPublished } from './draft-standing.ts';

const FOLLOW_STORES_MS = 5000;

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

  const { draft } = state;
  // Its tasks may be started and end while the page is open.
  const isAwaited = draft?.state === 'ready' && !isPublished(draft);
  useEffect(() => {
    if (isAwaited) return startPolling({ everyMs: () => FOLLOW_STORES_MS, read: editor.followStored });
  }, [editor, isAwaited]);

  return [editor, state];
}
