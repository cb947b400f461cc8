import { randomUUID } from 'node:crypto';
import {
  NO_COMPLETE_VERDICT,
  NO_VISION_MODEL,
  type ReviewJournal,
} from '../../../contract/images/reviews.ts';
import { isRecord } from '../../../contract/payload.ts';
import { DRAFT_GONE, MODEL_BUSY, REVISION_CONFLICT } from '../../../contract/recognized-messages.ts';
import { messageOf } from '../../../platform/failure.ts';
import { Refusal } from '../../../platform/refusal.ts';
import { waitAtMost } from '../../../platform/wait.ts';
import { REVIEW_LIMIT_MS } from './wait-for-model.ts';

/** What is asked of a model, by digests. Equal questions are paid once. */
export type ReviewQuestion = Pick<ReviewJournal, 'input_digest' | 'schema_version' | 'asset_sha256'>;

/** Where the checks of an image, or of a whole set, are noted. */
export interface ReviewRecord {
  last: ReviewJournal | undefined;
  earlier: readonly ReviewJournal[];
  /** Settles when it is on disk, as `noted` says. */
  write(journal: ReviewJournal): Promise<unknown>;
}

/** How a model is asked. */
export interface Review<Context, Answer> {
  /** Puts together what the model gets. When it fails, nothing was asked. */
  prepare(): Promise<Context>;
  /** It may take long until a model is free. `asked` says when it gets the question. */
  ask(context: Context, asked: () => void): Promise<Answer>;
  hasVerdict(answer: Answer): boolean;
}

/** A check has ended without a verdict. */
export class ReviewFailure extends Refusal {
  readonly end: ReviewJournal['status'];

  constructor(message: string, end: ReviewJournal['status']) {
    super(message);
    this.end = end;
  }

  /** A person has to decide. Otherwise the next run asks again. */
  get isOpen(): boolean {
    return OPEN.includes(this.end);
  }
}

const OPEN: readonly ReviewJournal['status'][] = ['started', 'unknown', 'protocol_invalid'];
/** With these refusals, no model was asked. */
const NOT_ASKED = [NO_VISION_MODEL, REVISION_CONFLICT, DRAFT_GONE, MODEL_BUSY];
const UNKNOWN_COMMAND = 'unknown_command';

/**
 * The answer to a question. It is on disk that a model is asked before that happens, and the answer before anything follows
 * from it. A question whose answer is known isn't asked again, and neither is one of which nobody knows what has become.
 */
export async function askOnce<Context, Answer extends object>(
  record: ReviewRecord,
  question: ReviewQuestion,
  { prepare, ask, hasVerdict }: Review<Context, Answer>,
): Promise<Answer> {
  const known = [record.last, ...record.earlier].find(
    journal => journal?.status === 'completed' && journal.input_digest === question.input_digest,
  );
  if (known?.result) return known.result as Answer;
  guardQaAttempt(record.last, question);
  const context = await prepare();

  const journal: ReviewJournal = {
    id: randomUUID(),
    ...question,
    status: 'started',
    started_at: new Date().toISOString(),
    provider_calls_added: 1,
  };
  await record.write(journal);
  const end = (changes: Partial<ReviewJournal>) => record.write({ ...journal, ...changes });
  const complete = (result: Answer) =>
    end({ status: 'completed', result, completed_at: new Date().toISOString() });
  const fail = async (status: ReviewJournal['status'], error: string): Promise<never> => {
    await end({ status, error, result: null, failed_at: new Date().toISOString() });
    throw new ReviewFailure(error, status);
  };

  // A program of the seller's own may answer with anything.
  const isVerdict = (result: Answer) => isRecord(result) && hasVerdict(result);

  let since = Date.now();
  const note = () => {
    since = Date.now();
  };
  const asked = ask(context, note).then(
    result => ({ result }),
    (error: unknown) => ({ error }),
  );
  let answer: Awaited<typeof asked> | undefined;
  for (let left = REVIEW_LIMIT_MS; !answer && left > 0; left = since + REVIEW_LIMIT_MS - Date.now())
    answer = await waitAtMost(left, asked);
  if (!answer) {
    // An answer that still comes is paid, too. It settles the check, unless the program has ended by then.
    void asked.then(async late => {
      if ('result' in late && isVerdict(late.result)) await complete(late.result).catch(() => {});
    });
    return fail('unknown', '检查图片的模型一直没有答复，结果未知，不会自动再检查');
  }
  if ('error' in answer) return fail(statusOf(answer.error), messageOf(answer.error));
  const { result } = answer;
  if (!isVerdict(result)) return fail('no_verdict', '检查图片的模型没有给出结论，继续后会再检查一次');
  await complete(result);
  return result;
}

/** The journals with this one. A new one puts the last one among the earlier ones, and the late end of an old one changes nothing. */
export function noted(
  journal: ReviewJournal,
  last: ReviewJournal | undefined,
  earlier: ReviewJournal[] = [],
): { last: ReviewJournal | undefined; earlier: ReviewJournal[] } {
  if (last?.id === journal.id) return { last: journal, earlier };
  if (journal.status !== 'started') return { last, earlier };
  return { last: journal, earlier: last ? [...earlier, last] : earlier };
}

/** Refuses a check when an earlier one of the same image may have been answered and charged: only a person decides. */
function guardQaAttempt(last: ReviewJournal | undefined, question: ReviewQuestion): void {
  if (!last || last.asset_sha256 !== question.asset_sha256 || !OPEN.includes(last.status)) return;
  if (last.status !== 'protocol_invalid')
    throw new ReviewFailure('上次检查的结果未知，可能已经计费，不会自动再检查', last.status);
  const isOther =
    last.input_digest !== question.input_digest && last.schema_version < question.schema_version;
  if (!isOther)
    throw new ReviewFailure('复核响应格式待处理，保留原图和请求；修正复核协议后自动继续', last.status);
}

/** Whether a person has to say how a check has ended. Nobody runs it any more. */
export function isOpenReview(journal: ReviewJournal | undefined, asset_sha256: string): boolean {
  return journal !== undefined && journal.asset_sha256 === asset_sha256 && OPEN.includes(journal.status);
}

function statusOf(error: unknown): ReviewJournal['status'] {
  const message = messageOf(error);
  if (message === NO_COMPLETE_VERDICT) return 'protocol_invalid';
  // The host refuses before it sends anything.
  const wasNotAsked =
    error instanceof Refusal ||
    NOT_ASKED.some(refusal => message.includes(refusal)) ||
    Object(error).code === UNKNOWN_COMMAND;
  return wasNotAsked ? 'not_sent' : 'unknown';
}
