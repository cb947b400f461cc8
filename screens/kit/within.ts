import { SIDECAR_ENDED } from '../../contract/phrases.ts';
import { failureText } from './ui-report.ts';

const TOO_LATE = '助手服务没有回应，请稍后重试';

/**
 * Gives up waiting for an answer after so many milliseconds. Whether the work was done then is not known: `unanswered`
 * says what the seller can do, also when the sidecar has ended meanwhile.
 */
export async function within<T>(ms: number, answer: Promise<T>, unanswered?: string): Promise<T> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(new Error(unanswered ?? TOO_LATE)), ms);
  try {
    return await Promise.race([answer, late.promise]);
  } catch (failure) {
    const ended = failureText(failure).includes(`${SIDECAR_ENDED}(`);
    throw ended && unanswered ? new Error(unanswered) : failure;
  } finally {
    clearTimeout(timer);
  }
}

/** How long a read or a save on this machine may take before it counts as lost. */
export const ANSWER_MS = 30_000;
/** The same for a step that goes beyond this machine. */
export const STEP_MS = 120_000;

/**
 * Waits for the answer to a save. To save the same once more does no harm: whoever gets no answer need not look up
 * first what came of it.
 */
export function saveAnswer<T>(answer: Promise<T>): Promise<T> {
  return within(ANSWER_MS, answer, '助手服务没有回应，是否已保存还未知。请再保存一次。');
}
