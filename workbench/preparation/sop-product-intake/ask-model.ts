import type { PhotoOrder, RecognizedPhoto, RecognizedSkus, SkuTextOrder } from '../../../contract/intake.ts';
import { isRecord } from '../../../contract/payload.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { messageOf } from '../../../platform/failure.ts';
import { createTurns } from '../../../platform/turns.ts';
import { waitAtMost } from '../../../platform/wait.ts';
import { openAnswers } from './known-answers.ts';
import { isPhotoRole } from './roles.ts';
import type { Answered } from './seen-photos.ts';

export interface Surroundings {
  /** The project root. */
  root: string;
  /** Has no time limit: an answer that comes late is paid for, too. */
  invoke(
    type: 'builder.product_intake_recognize',
    order: PhotoOrder | SkuTextOrder,
  ): Promise<RecognizedPhoto | RecognizedSkus>;
}

/** How long the seller waits for one answer. */
export const ANSWER_LIMIT_MS = 5 * 60_000;
/** The model had no answer yet, or none at all. */
const UNANSWERED: unknown[] = ['error', 'not_sent', 'pending'];
const NOT_RECOGNISED = '没有识别成功，请重新识别';
const NO_REPLY = '模型一直没有答复，请稍后重新识别';

/** Returns a function that asks a model. Its answers are kept, so that nobody pays for the same answer twice. */
export function openModel({ root, invoke }: Surroundings) {
  const answers = openAnswers(root);
  const inTurn = createTurns();
  return ask;

  /**
   * A failure is an answer, too: what was recognised before it stays. When the model has left an earlier question of the
   * same recognition without a reply, it isn't asked again.
   */
  function ask(
    question: object,
    prepare: () => Promise<PhotoOrder | SkuTextOrder>,
    earlier: Answered[],
  ): Promise<Answered> {
    const key = canonicalDigest(question);
    return inTurn(key, async () => {
      try {
        const known = await answers.find(key);
        if (known) return { answer: known, outcome: 'free' };
        if (earlier.some(({ outcome }) => outcome === 'overdue'))
          return { answer: { error: NO_REPLY }, outcome: 'free' };
        const answer = await waitAtMost(ANSWER_LIMIT_MS, request(key, await prepare()));
        return answer ? { answer, outcome: 'answered' } : { answer: { error: NO_REPLY }, outcome: 'overdue' };
      } catch (error) {
        return { answer: { error: messageOf(error), reason: NOT_RECOGNISED }, outcome: 'failed' };
      }
    });
  }

  async function request(key: string, order: PhotoOrder | SkuTextOrder): Promise<Answered['answer']> {
    const reply: unknown = await invoke('builder.product_intake_recognize', order);
    const answer: Answered['answer'] = isRecord(reply) ? reply : { status: 'pending' };
    const isAnswered = order.mode === 'text' || isPhotoRole(answer.role_candidate);
    if (answer.error || UNANSWERED.includes(answer.status) || !isAnswered)
      return { ...answer, error: answer.error || NOT_RECOGNISED };
    await answers.keep(key, answer);
    return answer;
  }
}
