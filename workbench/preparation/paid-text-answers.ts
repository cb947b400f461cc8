import { isRecord } from '../../contract/payload.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { type ProductJob, requireProduct } from './record.ts';
import type { Services, Work } from './work.ts';

/**
 * Asks a model about a product. Its answer is paid for, so the product notes it before anything is done with it, also when
 * the seller has given up. The same question gets it again until `forgetAnswer`. `purpose` is what the answer is for, such
 * as "title": of each, the last one is noted. `question` is all that it is made from.
 */
export async function paidAnswer<Answer>(
  services: Services,
  { id, preparation }: ProductJob,
  purpose: string,
  question: unknown,
  ask: () => Promise<Answer>,
): Promise<Answer> {
  const digest = canonicalDigest([purpose, question]);
  const unused = preparation.unused_answers?.[purpose];
  if (unused?.digest === digest) return unused.answer as Answer;
  const askAndNote = async () => {
    const answer = await ask();
    if (!isRecord(answer)) throw refuse('模型的答复不完整，请再生成一次');
    // When it can't be stored now, it may still be used.
    await noteAnswer(services, id, purpose, { digest, answer }).catch(() => {});
    return answer;
  };
  return services.joinRepeats(`${id} ${digest}`, askAndNote);
}

/** The answer was used. The next question is for another one. */
export function forgetAnswer({ preparation }: ProductJob, purpose: string): void {
  delete preparation.unused_answers?.[purpose];
}

/** Reads an answer. When it is refused, it would be refused again, so the next question is for another one. */
export async function unlessRefused<T>({ job, persist }: Work, purpose: string, read: () => T): Promise<T> {
  try {
    return read();
  } catch (error) {
    forgetAnswer(job, purpose);
    await persist();
    throw error;
  }
}

/** Much can go wrong before the answer is used. Other changes of the product since don't matter. */
function noteAnswer(
  { jobs }: Services,
  id: string,
  purpose: string,
  noted: { digest: string; answer: object },
): Promise<unknown> {
  return jobs.inTurn(id, async save => {
    const job = jobs.get(id);
    requireProduct(job);
    const { preparation } = job;
    const unused_answers = { ...preparation.unused_answers, [purpose]: noted };
    await save({ preparation: { ...preparation, unused_answers } });
  });
}
