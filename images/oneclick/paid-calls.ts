import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { currentDigest } from '../../platform/digest.ts';
import { messageOf } from '../../platform/failure.ts';
import type { RequestOutcome } from '../providers/multi-link-image-provider/order-types.ts';
import { ProviderError } from '../providers/provider-error.ts';
import { estimateCny } from './costs.ts';
import type { Engine } from './engine.ts';
import { fail, IN_DOUBT, PAUSED } from './failure.ts';
import { TOLERANCE } from './ledger.ts';
import { send } from './request-format.ts';
import type { Answer, Attempt, ImagePayload, SetRecord, TextPayload } from './set-record.ts';

/** A request that a set needs. It is sent at most once, and its answer is used whenever the set comes here again. */
interface Wanted<T> {
  key: string;
  /** What it is for, such as "第3张图片". */
  label: string;
  /** What the answer says. Fails when nothing can be made of it. */
  read(answer: Answer): T;
  /** The seller has asked for it while the set rests. */
  isAlone?: boolean;
}

type Call<T> = Wanted<T> & Pick<Attempt, 'kind' | 'payload'>;

/** The service has taken the request and may have charged it, but there is nothing to show for it. */
const LOST = ['PROVIDER_OUTCOME_UNKNOWN', 'PROVIDER_RESULT_UNKNOWN', 'PROVIDER_IMAGE_MISSING'];
/** A check of an image, or the reading of its texts. */
const CHECK = /-(?:ocr|qa)-(?:flash|repair|pro)$/;

export function askText<T>(
  engine: Engine,
  set: SetRecord,
  wanted: Wanted<T> & { payload: TextPayload },
): Promise<T> {
  return call(engine, set, { ...wanted, kind: 'text' });
}

export function orderImage<T>(
  engine: Engine,
  set: SetRecord,
  wanted: Wanted<T> & { payload: ImagePayload },
): Promise<T> {
  return call(engine, set, { ...wanted, kind: 'image' });
}

/** Stops the work on a set between two requests when the seller has paused it, or the program ends. */
export function requireRunning({ paused }: Pick<SetRecord, 'paused'>, { isClosing }: Engine): void {
  if (paused || isClosing()) throw fail('流程已暂停，原进度已保留', PAUSED);
}

/** The requests of which nobody knows whether they were paid. As long as there are some, the set asks for nothing new. */
export function unclearAttempts({ attempts }: SetRecord): Attempt[] {
  return attempts.filter(({ state, settled }) => state === 'unknown' && !settled);
}

export function isCheck({ key }: Pick<Attempt, 'key'>): boolean {
  return CHECK.test(key);
}

/** Each step is safely on disk before the next one begins. So after a crash, the sender knows what has become of the request. */
async function call<T>(engine: Engine, set: SetRecord, wanted: Call<T>): Promise<T> {
  const { sets, ledger } = engine;
  const last = set.attempts.findLast(({ key }) => key === wanted.key);
  if (last?.state === 'completed' && last.result && (await isThere(last.result, engine)))
    return wanted.read(last.result);
  if (await engine.isGone(set.job_id)) set.paused = true;
  requireRunning(wanted.isAlone ? { paused: false } : set, engine);
  if (unclearAttempts(set).length > 0) throw fail(IN_DOUBT, 'UNKNOWN_OUTCOME');

  const attempt = await attemptFor(wanted, last, set, engine);
  await ledger.reserve(set, attempt, estimateCny(attempt));
  const { state } = attempt;
  // What was sent stays with its channel, also when another one pays for the rest of the set.
  if (state === 'planned') attempt.channel_id = set.channel_id;
  attempt.state = 'submitting';
  set.stage_text = attempt.label;
  try {
    await sets.save(set);
  } catch (error) {
    attempt.state = state;
    throw error;
  }
  try {
    const answer = await send(attempt, engine);
    const value = readAnswer(answer, wanted);
    await complete(attempt, answer, set, engine);
    return value;
  } catch (error) {
    return notFinished(error, attempt, wanted, set, engine);
  }
}

export async function complete(
  attempt: Attempt,
  answer: Answer,
  set: SetRecord,
  engine: Engine,
): Promise<void> {
  await enterCosts(attempt, answer, set, engine);
  Object.assign(attempt, { state: 'completed', result: answer });
  await engine.sets.save(set);
}

/** It is paid, and another try would fail in the same way. */
class UnusableAnswer extends Error {}

function readAnswer<T>(answer: Answer, { read }: Call<T>): T {
  try {
    return read(answer);
  } catch (error) {
    throw new UnusableAnswer(messageOf(error), { cause: error });
  }
}

/** Somebody may have removed the image since. Then the sender brings it once more, as long as the service has it. */
async function isThere({ image }: Answer, { root }: Engine): Promise<boolean> {
  return !image || (await currentDigest(join(root, image.path))) === image.sha256;
}

/** The attempt that is sent, or taken up: it is bound to its first content, whatever the program would ask for today. */
async function attemptFor<T>(
  { key, kind, payload, label, isAlone }: Call<T>,
  last: Attempt | undefined,
  set: SetRecord,
  { sets }: Engine,
): Promise<Attempt> {
  // Without a replacement, the seller has dropped a request, and now they want the same again.
  const isDropped = last?.settled !== undefined;
  if (last && last.state !== 'rejected' && !isDropped) return last;
  const isRepeated = set.attempts.filter(attempt => attempt.key === key).length > 1;
  const isAgreed = last?.retry_authorized || isDropped || isAlone;
  if (isRepeated && !isAgreed)
    throw fail(last?.error?.message ?? '图片服务拒绝了这次请求', 'PROVIDER_REJECTED');
  const attempt = last ? follow(last) : newAttempt({ key, label, kind, payload });
  set.attempts.push(attempt);
  await sets.save(set);
  return attempt;
}

function newAttempt({
  key,
  label,
  kind,
  payload,
}: Pick<Attempt, 'key' | 'label' | 'kind' | 'payload'>): Attempt {
  const begun = { id: randomUUID(), state: 'planned', at: new Date().toISOString() };
  return { ...begun, key, label, kind, payload } as Attempt;
}

/** The same request once more. */
function follow(attempt: Attempt): Attempt {
  return { ...newAttempt(attempt), retry_of: attempt.id };
}

/** The seller has given up a request, and the next run sends another one in its place. */
export function replace(set: SetRecord, attempt: Attempt): void {
  const next = follow(attempt);
  set.attempts.push(next);
  Object.assign(attempt, settledNow(attempt), { state: 'unknown', superseded_by: next.id });
}

export function settledNow({ settlement = 'not_executed' }: Attempt): Pick<Attempt, 'settled'> {
  return { settled: { at: new Date().toISOString(), settlement } };
}

async function enterCosts(
  attempt: Attempt,
  answer: Answer,
  set: SetRecord,
  { ledger }: Engine,
): Promise<void> {
  const { id, label } = attempt;
  const { cost_cny, usage, request_id } = answer;
  const reserved = await ledger.reserved(id);
  if (cost_cny === undefined) {
    await ledger.change(id, { unknown: true, usage });
    const counted = `按预留的 ${reserved.toFixed(2)} 元计入`;
    stop(set, `${label}已经做好，但没有说明费用，${counted}。核对后可以继续`, 'UNKNOWN_USAGE');
    return;
  }
  const settled_at = new Date().toISOString();
  await ledger.change(id, { state: 'settled', cost_cny, usage, request_id, settled_at });
  if (cost_cny > reserved + TOLERANCE)
    stop(set, `${label}花了 ${cost_cny.toFixed(2)} 元，比预计的多。核对后可以继续`, 'OVERSPENT');
}

/** Lets the set ask for nothing new. The first reason is the one that the seller has to know. */
export function stop(set: SetRecord, message: string, code: string): void {
  set.paused = true;
  if (!set.error) Object.assign(set, { error: message, error_code: code });
}

async function notFinished<T>(
  error: unknown,
  attempt: Attempt,
  wanted: Call<T>,
  set: SetRecord,
  engine: Engine,
): Promise<T> {
  const { sets, production, isClosing } = engine;
  const isLost =
    error instanceof UnusableAnswer || (error instanceof ProviderError && LOST.includes(error.code));
  const { state } = isLost ? { state: 'unknown' as const } : await production.outcome(attempt.id);
  attempt.error = errorOf(error, attempt, state);
  const { code, message } = attempt.error;
  if (error instanceof UnusableAnswer) attempt.settlement = 'discard_result';
  if (isCheck(attempt)) attempt.settlement = 'review_again';
  // At once, so that nobody takes it for one that the seller has to settle.
  const isReplaced = state === 'unknown' && attempt.replaceable === true;
  if (isReplaced) replace(set, attempt);
  await followOutcome(attempt, state, engine);
  const isFirst = set.attempts.filter(({ key }) => key === attempt.key).length === 1;
  const isTriedAgain = attempt.state === 'rejected' && isFirst && !set.paused && !isClosing();
  const goesOn = isReplaced || isTriedAgain;
  if (!goesOn && !wanted.isAlone) stop(set, message, code);
  await sets.save(set);
  if (goesOn) return call(engine, set, wanted);
  throw fail(message, code);
}

/** Brings an attempt and its reservation in line with what the sender knows about the request. */
export async function followOutcome(
  attempt: Attempt,
  state: RequestOutcome['state'],
  { ledger }: Pick<Engine, 'ledger'>,
): Promise<void> {
  const { id, error: reason } = attempt;
  if (state === 'none') {
    attempt.state = 'planned';
    await ledger.change(id, null);
  } else if (state === 'rejected' || state === 'rate_limited') {
    attempt.state = 'rejected';
    await ledger.change(id, { state: 'rejected', reason });
  } else if (state === 'answered') {
    attempt.state = 'submitting';
  } else {
    attempt.state = 'unknown';
    await ledger.change(id, { unknown: true });
  }
}

/** What the seller reads of a request that has come to nothing. */
function errorOf(
  error: unknown,
  { label }: Attempt,
  state: RequestOutcome['state'],
): NonNullable<Attempt['error']> {
  const [subject = '本次'] = label.match(/^第\d+张/) ?? [];
  const { http_status, reply } = error instanceof ProviderError ? error : {};
  const said = { http_status, provider_message: reply?.provider_message };
  if (state === 'unknown') {
    const isRead = error instanceof UnusableAnswer;
    const message = isRead ? `${label}：${messageOf(error)}。可能已经扣费，不会自动重发` : IN_DOUBT;
    return { code: 'UNKNOWN_OUTCOME', message, ...said };
  }
  if (state === 'rate_limited') {
    const message = `${subject}：火山方舟暂时拒绝了请求，请稍后点重试（HTTP ${http_status}）`;
    return { code: 'PROVIDER_REJECTED', message, ...said };
  }
  if (state === 'rejected')
    return { code: 'PROVIDER_REJECTED', message: `${subject}：${messageOf(error)}`, ...said };
  return { code: String(Object(error).code ?? 'refused'), message: messageOf(error) };
}
