import type {
  IntakeReceipt,
  PhotoOrder,
  RecognizedPhoto,
  RecognizedSkus,
  SkuTextOrder,
} from '../../../contract/intake.ts';
import { isRecord } from '../../../contract/payload.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { messageOf } from '../../../platform/failure.ts';
import { createTurns } from '../../../platform/turns.ts';
import { issueReceipt, verifyEntryReceipt } from './issued-receipts.ts';
import { openAnswers } from './known-answers.ts';
import { mapToJob } from './map-to-job.ts';
import { createReceipt } from './receipt.ts';
import { type CheckedRequest, normalizedInput, type SentRequest } from './request.ts';
import { type Answered, type AnsweredPhoto, seenPhotos } from './seen-photos.ts';

export { normalizedInput, verifyEntryReceipt };

interface Surroundings {
  /** The project root. */
  root: string;
  /** The caller decides how long an answer may take. */
  invoke(
    type: 'builder.product_intake_recognize',
    order: PhotoOrder | SkuTextOrder,
  ): Promise<RecognizedPhoto | RecognizedSkus>;
}

export type ProductIntake = ReturnType<typeof create>;

/** Answers with these may still change. */
const UNFINISHED: unknown[] = ['error', 'not_sent', 'pending'];

/**
 * Recognises what a product's photos show and what is known about its SKUs. Nothing of it is true until the seller has
 * confirmed it. What the model has answered is kept, so that nobody pays for the same answer twice.
 */
export function create({ root, invoke }: Surroundings) {
  const answers = openAnswers(root);
  const inTurn = createTurns();
  return { recognize, recognizeChecked, verifyEntryReceipt, mapToJob };

  async function recognize(request: SentRequest): Promise<IntakeReceipt> {
    return recognizeChecked(await normalizedInput(request));
  }

  /** The model takes one request at a time. */
  function recognizeChecked(request: CheckedRequest): Promise<IntakeReceipt> {
    return inTurn('model', () => askAbout(request));
  }

  async function askAbout(request: CheckedRequest): Promise<IntakeReceipt> {
    const { images, text, skus } = request;
    const answered: AnsweredPhoto[] = [];
    for (const photo of images) {
      const { role, sku_ids, manual_override, ...image } = photo;
      const question = { mode: 'image', sha256: photo.sha256, text, skus };
      answered.push({ photo, ...(await ask(question, { mode: 'image', image, text, skus })) });
    }
    const photos = seenPhotos(answered, skus);
    const question = { mode: 'text', sha256s: images.map(({ sha256 }) => sha256), text, skus };
    const aboutSkus = await ask(question, {
      mode: 'text',
      text,
      skus,
      images: photos.map(({ image: { ref_key, sha256, role_candidate, sku_ref_keys } }) => ({
        ref_key,
        sha256,
        role: role_candidate,
        sku_ids: sku_ref_keys,
      })),
    });
    return issueReceipt(createReceipt(request, photos, answered, aboutSkus));
  }

  /** A failure is an answer, too: what was recognised before it stays. */
  async function ask(question: object, order: PhotoOrder | SkuTextOrder): Promise<Answered> {
    const key = canonicalDigest(question);
    try {
      const known = await answers.find(key);
      if (known) return { answer: known, outcome: 'known' };
      const reply = await invoke('builder.product_intake_recognize', order);
      const answer: Answered['answer'] = isRecord(reply) ? reply : { status: 'pending' };
      if (!answer.error && !UNFINISHED.includes(answer.status)) await answers.keep(key, answer);
      return { answer, outcome: 'answered' };
    } catch (error) {
      return { answer: { error: messageOf(error), reason: '没有识别成功，请重新识别' }, outcome: 'failed' };
    }
  }
}
