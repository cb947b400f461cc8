import { isRecord } from '../../../contract/payload.ts';
import { DamagedFileError, insideFolder, readJson, replaceFile } from '../../../platform/files.ts';
import type { Answered } from './seen-photos.ts';

type Answer = Answered['answer'];

/** Below the project root. Each answer has a file in it. */
const ANSWERS = 'runtime/sop-api/intake-answers';
const LARGEST_ANSWER = 10 * 1024 * 1024;

/** What the model has answered, by the digest of the question. It was paid for, so it outlives the program. */
export function openAnswers(root: string) {
  const answers = new Map<string, Answer>();
  const fileOf = (question: string) => insideFolder(root, ANSWERS, `${question}.json`);
  return {
    async find(question: string): Promise<Answer | undefined> {
      return answers.get(question) ?? readAnswer(fileOf(question));
    },

    async keep(question: string, answer: Answer): Promise<void> {
      answers.set(question, answer);
      // On a full disk, for example, at least this run of the program has it.
      await replaceFile(fileOf(question), JSON.stringify(answer)).catch(() => {});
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
