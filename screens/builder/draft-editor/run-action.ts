import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { failureText } from '../../kit/ui-report.ts';
import { settleTyping } from '../../kit/unsaved-texts.ts';
import { failureOutcome, successOutcome } from './action-messages.ts';
import type { FactStore } from './state.ts';

/** Runs one action at a time and shows how it ended. While one runs, others are ignored. */
export function createActionRunner({ facts, change }: FactStore, afterwards: () => void) {
  return async function run<R>(task: () => R | Promise<R>, label?: string): Promise<Awaited<R> | undefined> {
    const { busy, draft, opening } = facts();
    if (busy) return undefined;
    const id = draft?.id ?? '';
    // The action disables the fields, so the text that is being typed is taken over now.
    settleTyping();
    // Without a draft, the page has nothing else to show than that none could be opened.
    change({ busy: true, error: '', opening: draft ? null : opening });
    if (label) change({ message: { id, label, kind: 'loading', text: `${label}中，请稍候…` } });
    try {
      const result = await task();
      if (label) change({ message: { id, label, ...successOutcome(label, result) } });
      return result;
    } catch (failure) {
      const now = facts().draft;
      // The draft was read again. Its new state says what the lost answer would have said.
      const settled = leavesDoubt(failureText(failure)) && now?.id === id && now.state !== draft?.state;
      if (label) change({ message: settled ? null : { id, label, ...failureOutcome(label, failure) } });
      else change({ error: userErrorText(failure) });
      return undefined;
    } finally {
      change({ busy: false });
      afterwards();
    }
  };
}
