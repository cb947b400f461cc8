import { useEffect, useState } from 'react';
import { targetStores } from '../../contract/listings/drafts.ts';
import type { DraftEditor, EditorState } from '../builder/draft-editor/index.ts';
import { userErrorText } from '../kit/error-text.ts';

const UNSAVED = '最近的修改没有保存，请先在页面下方处理';

/** Several saves that follow each other get one check. */
const SETTLED_MS = 350;

/**
 * Checks the open draft again whenever it has changed and is saved. Returns why the last check has failed, and the function
 * that tries it again.
 */
export function useAutomaticCheck(editor: DraftEditor, state: EditorState) {
  const { draft, busy, saved, saveFailure, checkCurrent } = state;
  const [failure, setFailure] = useState({ signature: '', text: '' });
  const [retries, setRetries] = useState(0);
  const signature = editor.signature();
  const isDue =
    draft?.state === 'editing' && saved && !busy && !checkCurrent && targetStores(draft.form).length > 0;

  useEffect(() => {
    if (!isDue) return;
    let isNewest = true;
    const timer = setTimeout(async () => {
      try {
        await editor.checkQuietly();
        if (isNewest) setFailure({ signature: '', text: '' });
      } catch (error) {
        // A change during the check has begun another one.
        if (isNewest) setFailure({ signature, text: userErrorText(error) });
      }
    }, SETTLED_MS);
    return () => {
      isNewest = false;
      clearTimeout(timer);
    };
  }, [editor, isDue, signature, retries]);

  return {
    // Only what is stored can be checked. A later check, such as that of the preparation, can have succeeded.
    checkFailure: saveFailure
      ? UNSAVED
      : !checkCurrent && failure.signature === signature
        ? failure.text
        : '',
    checkAgain() {
      setFailure({ signature: '', text: '' });
      setRetries(count => count + 1);
    },
  };
}
