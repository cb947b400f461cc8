import { SIDECAR_ENDED } from '../../contract/phrases.ts';
import { failureText } from './ui-report.ts';

/** How long an answer is waited for, and what the seller reads when none has come. */
export interface TimeLimit {
  limitMs?: number;
  /** Nobody knows then whether the work was done: this says what the seller can do. */
  unanswered?: string;
}

/** For a read on this machine. */
const ANSWER_MS = 30_000;
const UNANSWERED = '助手服务没有回应，请稍后重试';

/** For a save. Saving the same twice does no harm: the seller may simply try again. */
export const SAVE_LIMIT = { unanswered: '助手服务没有回应，是否已保存还未知。请再保存一次。' };

/** For a step that goes beyond this machine. */
export const STEP_LIMIT = { limitMs: 120_000 };

/** For what may take any time: a download, a choice in a dialog of the host, a batch of tasks. */
export const NO_LIMIT = { limitMs: Infinity };

/** Fails when no answer has come in time, or when the sidecar has ended without one. */
export async function withTimeLimit<T>(
  answer: Promise<T>,
  { limitMs = ANSWER_MS, unanswered }: TimeLimit = {},
): Promise<T> {
  if (limitMs === Infinity) return answer;
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(new Error(unanswered ?? UNANSWERED)), limitMs);
  try {
    return await Promise.race([answer, late.promise]);
  } catch (failure) {
    const ended = failureText(failure).includes(`${SIDECAR_ENDED}(`);
    throw ended && unanswered ? new Error(unanswered) : failure;
  } finally {
    clearTimeout(timer);
  }
}
