import { ANSWER_MS, within } from './within.ts';

const UNANSWERED = '助手服务没有回应，是否已保存还未知。请再保存一次。';

/**
 * Waits for the answer to a save. To save the same once more does no harm: whoever gets no answer need not look up
 * first what came of it.
 */
export function saveAnswer<T>(answer: Promise<T>): Promise<T> {
  return within(ANSWER_MS, answer, UNANSWERED);
}
