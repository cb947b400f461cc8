import { isRecord } from '../../../contract/payload.ts';
import { DamagedFileError, insideFolder, readJson, removeOld, replaceFile } from '../../../platform/files.ts';
import type { Answered } from './choose-main-photo.ts';

type Answer = Answered['answer'];

/** Below the project root. Each answer has a file in it. */
const ANSWERS = 'runtime/sop-api/intake-answers';
const LARGEST_ANSWER = 10 * 1024 * 1024;
/** By then there may be a better model. */
const KEPT_MS = 7 * 24 * 60 * 60_000;

/** What the model has answered, by the digest of the question. It was paid for, so it outlives the program. */
export function openAnswers(root: string) {
  /** Answers that aren't on the disk, because it is full for example. At least this run of the program has them. */
  const unwritten = new Map<string, Answer>();
  const fileOf = (question: string) => insideFolder(root, ANSWERS, `${question}.json`);
  let cleared: Promise<void> | undefined;
  return {
    async find(question: string): Promise<Answer | undefined> {
      cleared ??= removeOld(insideFolder(root, ANSWERS), KEPT_MS);
      await cleared;
      return unwritten.get(question) ?? readAnswer(fileOf(question));
    },

    async keep(question: string, answer: Answer): Promise<void> {
      unwritten.set(question, answer);
      try {
        await replaceFile(fileOf(question), JSON.stringify(answer));
        unwritten.delete(question);
      } catch {}
    },
  };
}

/** A damaged answer is asked for again. */
async function readAnswer(file: string): Promise<Answer | undefined> {
  const answer = await readJson(file, { limit: LARGEST_ANSWER }).catch(error => {
    if (!(error instanceof DamagedFileError)) throw error;
  });
  return isRecord(answer) ? answer : undefined;
}
