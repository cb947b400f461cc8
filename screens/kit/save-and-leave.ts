import type { Ask, Question } from './actions/ask.tsx';
import type { Guarded } from './keep-window-open.ts';
import { LEAVE_LIMIT, withTimeLimit } from './time-limit.ts';
import { mayLeaveTyping, settleTyping } from './unsaved-texts.ts';

interface Edits {
  hasEdits(): boolean;
  /** Shows by itself why it has failed. */
  save(): Promise<unknown>;
  /** Shows what is stored in their place. */
  drop(): void;
  /** Asked when they can't be saved. */
  question: Question;
  /** Why the seller can't go to another page now. Empty when they can. */
  busyReason(): string;
}

/** The page itself has `end`: what is still sent when it closes. */
export interface Leaving extends Guarded {
  /** For the way to another page. Fails with the reason while something runs. */
  leave(): Promise<boolean>;
}

/** For a page that saves its edits when the seller leaves, and asks them when that fails. */
export function saveAndLeave(
  ask: Ask,
  { hasEdits, save, drop, question, busyReason }: Edits,
): Omit<Leaving, 'end'> {
  let leaving: Promise<boolean> | null = null;

  async function saveOrAsk(): Promise<boolean> {
    if (!(await mayLeaveTyping(ask))) return false;
    if (!hasEdits()) return true;
    await withTimeLimit(save(), LEAVE_LIMIT).catch(() => {});
    if (!hasEdits()) return true;
    const agreed = await ask(question);
    if (agreed) drop();
    return agreed;
  }

  /** Who clicks twice asks once. */
  function mayLeave(): Promise<boolean> {
    leaving ??= saveOrAsk().finally(() => {
      leaving = null;
    });
    return leaving;
  }

  return {
    hasUnsavedEdits: () => !settleTyping() || hasEdits(),
    mayLeave,
    async leave() {
      const reason = leaving ? '' : busyReason();
      if (reason) throw new Error(reason);
      return mayLeave();
    },
  };
}
