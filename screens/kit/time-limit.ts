import { SIDECAR_ENDED } from '../../contract/recognized-messages.ts';
import { failureText } from './ui-report.ts';

/** How long to wait for an answer, and what the seller reads when none has come. */
export interface TimeLimit {
  limitMs?: number;
  /** Without an answer, nobody knows whether the work was done. This text says what the seller can do. */
  unanswered?: string;
}

/** For reading data on this computer. */
const ANSWER_MS = 30_000;
const UNANSWERED = '软件没有回应，请稍后重试';

/** For reading what is read again anyway. Nothing is in doubt when the sidecar ends meanwhile. */
export const READ_LIMIT = { unanswered: UNANSWERED };

/** For saving data. The seller can simply save the same again. */
export const SAVE_LIMIT = { unanswered: '软件没有回应，结果未知。请再保存一次。' };

/** For a save while the seller waits to leave. After that, they are asked whether to leave without it. */
export const LEAVE_LIMIT = { limitMs: 3000 };

/** For work that needs a store or another service. */
export const STEP_LIMIT = { limitMs: 120_000 };

/** For reading from another service. It takes longer than a read on this computer, and is as safe to repeat. */
export const SERVICE_READ_LIMIT = { ...STEP_LIMIT, ...READ_LIMIT };

/** For work without a time limit: a download, a choice in a dialog of the host, a batch of tasks. */
export const NO_LIMIT = { limitMs: Infinity };

/** Fails when no answer has come in time, or when the sidecar has ended without one. */
export async function withTimeLimit<T>(
  answer: Promise<T>,
  { limitMs = ANSWER_MS, unanswered }: TimeLimit = {},
): Promise<T> {
  const late = Promise.withResolvers<never>();
  const giveUp = () => late.reject(new Error(unanswered ?? UNANSWERED));
  const timer = limitMs === Infinity ? undefined : setTimeout(giveUp, limitMs);
  try {
    return await Promise.race([answer, late.promise]);
  } catch (failure) {
    const ended = failureText(failure).includes(`${SIDECAR_ENDED}(`);
    throw ended && unanswered ? new Error(unanswered) : failure;
  } finally {
    clearTimeout(timer);
  }
}
