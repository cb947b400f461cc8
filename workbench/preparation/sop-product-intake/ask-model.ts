import { isFilled, isRecord } from '../../../contract/payload.ts';
import type {
  PhotoOrder,
  RecognizedPhoto,
  RecognizedSkus,
  SkuTextOrder,
} from '../../../contract/products/photo-recognition.ts';
import { isPhotoRole } from '../../../images/design/photos/photo-role-ranks.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { messageOf } from '../../../platform/failure.ts';
import { refuse } from '../../../platform/refusal.ts';
import { waitAtMost } from '../../../platform/wait.ts';
import type { Answered } from './choose-main-photo.ts';
import { openAnswers } from './known-answers.ts';
import type { CheckedRequest } from './request.ts';

type Order = PhotoOrder | SkuTextOrder;

export interface Surroundings {
  /** The project root. */
  root: string;
  /** Has no time limit: an answer that comes late is paid for, too. */
  invoke(
    type: 'builder.product_intake_recognize',
    order: Order,
    /** Of the recognition that pays for the answer. */
    request_id: string,
  ): Promise<RecognizedPhoto | RecognizedSkus>;
}

/** How long the seller waits for one answer. */
export const ANSWER_LIMIT_MS = 5 * 60_000;
/** The model had no answer yet, or none at all. */
const UNANSWERED: unknown[] = ['error', 'not_sent', 'pending'];
const NOT_RECOGNISED = '没有识别成功，请重新识别';
const NO_REPLY = '模型一直没有答复，请稍后重新识别';

/** A model that recognitions ask. Its answers are kept, so that nobody pays for the same answer twice. */
export function openModel({ root, invoke }: Surroundings) {
  const answers = openAnswers(root);
  /** What the model is being asked. Whoever has the same question meanwhile gets the same answer. */
  const open = new Map<string, Promise<Answered>>();
  /** The digest of the newest request about each product. */
  const newest = new Map<string, string>();
  return { begin };

  /** Returns how a recognition asks the model. Earlier ones of the same product ask nothing more. */
  function begin({ product, request_id, request_digest }: CheckedRequest) {
    newest.set(product, request_digest);
    /** The model has left a question without a reply. Only known answers are given then. */
    let isSilent = false;

    // A failure is an answer, too: what was recognised before it stays.
    return async (question: object, prepare: () => Promise<Order>): Promise<Answered> => {
      if (newest.get(product) !== request_digest) throw refuse('资料已修改，请查看新的识别结果');
      const key = canonicalDigest(question);
      const send = async () => request(key, await prepare(), request_id);
      const answered = await (isSilent ? answerTo(key) : shared(key, () => answerTo(key, send)));
      isSilent ||= answered.outcome === 'overdue';
      return answered;
    };
  }

  async function shared(key: string, ask: () => Promise<Answered>): Promise<Answered> {
    const asked = open.get(key);
    if (asked) {
      const answered = await asked;
      return answered.outcome === 'overdue' ? answered : { ...answered, outcome: 'free' };
    }
    const answered = ask().finally(() => open.delete(key));
    open.set(key, answered);
    return answered;
  }

  async function answerTo(key: string, send?: () => Promise<Answered>): Promise<Answered> {
    try {
      const known = await answers.find(key);
      if (known) return { answer: known, error: null, outcome: 'free' };
      if (!send) return { answer: {}, error: NO_REPLY, outcome: 'free' };
      return (
        (await waitAtMost(ANSWER_LIMIT_MS, send())) ?? { answer: {}, error: NO_REPLY, outcome: 'overdue' }
      );
    } catch (error) {
      return { answer: { reason: NOT_RECOGNISED }, error: messageOf(error), outcome: 'failed' };
    }
  }

  async function request(key: string, order: Order, request_id: string): Promise<Answered> {
    const reply: unknown = await invoke('builder.product_intake_recognize', order, request_id);
    const answer: Answered['answer'] = isRecord(reply) ? reply : { status: 'pending' };
    const isAnswered = order.mode === 'text' || isPhotoRole(answer.role_candidate);
    if (answer.error || UNANSWERED.includes(answer.status) || !isAnswered)
      return { answer, error: errorText(answer.error), outcome: 'answered' };
    await answers.keep(key, answer);
    return { answer, error: null, outcome: 'answered' };
  }
}

function errorText(error: unknown): string {
  const text = isRecord(error) ? error.message : error;
  return isFilled(text) ? text : NOT_RECOGNISED;
}
