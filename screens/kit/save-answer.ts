import { SIDECAR_ENDED } from '../../contract/phrases.ts';
import { failureText } from './ui-report.ts';
import { ANSWER_MS, within } from './within.ts';

const TOO_LATE = '保存超时，助手服务没有回应。请再保存一次。';
const ENDED = '助手服务中途退出，是否已保存还未知。请再保存一次。';

/**
 * Waits for the answer to a save. To save the same once more does no harm: whoever gets no answer need not look up
 * first what came of it.
 */
export async function saveAnswer<T>(answer: Promise<T>): Promise<T> {
  try {
    return await within(ANSWER_MS, answer, TOO_LATE);
  } catch (failure) {
    throw failureText(failure).includes(`${SIDECAR_ENDED}(`) ? new Error(ENDED) : failure;
  }
}
