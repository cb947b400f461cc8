import { isLost } from '../../contract/image-costs.ts';
import { type ImageAsset, MOST_RETRIES, type SlotReview } from '../../contract/image-production.ts';
import { IMAGES_FINISHED, type ProductionRequest, type ProgressStatus } from '../../contract/orders.ts';
import { currentDigest } from '../../platform/digest.ts';
import { messageOf } from '../../platform/failure.ts';
import { insideFolder, readIfPresent, replaceFile } from '../../platform/files.ts';
import { Refusal, refuse } from '../../platform/refusal.ts';
import { fileName, generateSlotImage, restoreImage } from './generate-image.ts';
import { checkProfileDrift } from './plan-checks.ts';
import { type ConnectorPlan, type ConnectorSlot, hasPassed, isUnanswered } from './plan-record.ts';
import { hasOpenEnds, UNKNOWN } from './recover-plan.ts';
import { ReviewFailure } from './reviews/journal.ts';
import { isSetReviewed, reviewImageSet } from './reviews/set-review.ts';
import { reviewSlotQuality } from './reviews/slot-review.ts';
import { actOn, type Connector, checkExecutionPreconditions, isStopping } from './surroundings.ts';

type FinishedSlot = ConnectorSlot & { asset: ImageAsset };

/** What is wrong with an image, which the seller knows by its place. */
interface Problem {
  number: number;
  error: string;
}

/** Those that the service didn't give in this run, by their ids. The others are finished all the same. */
type Refused = Map<string, Problem & { wasted: boolean }>;

/** How a run of a plan has ended. */
type End = Pick<ConnectorPlan, 'state' | 'error'>;

const PAUSED: End = { state: 'paused', error: undefined };
const WRONG_PRODUCT = '商品主体与产品锚点不一致';
/** After so many images or checks that were paid for nothing, the others would probably cost as much for nothing. */
const MOST_WASTED = 2;
/** To tell a product how its images are, when it can't be reached. */
const MOST_TRIES = 60;
const BETWEEN_TRIES_MS = 2000;
/** In the output directory: the images that were made again, each with its check. */
const ARCHIVE = 'retries';

/**
 * Makes all images of a plan, lets a model check them, and makes those again that have failed, until the whole set has passed.
 * It begins nothing more as soon as the seller wants a pause. It never fails: the plan says how it has ended.
 */
export async function executePlan(id: string, connector: Connector): Promise<void> {
  const { plans } = connector;
  const end = await run(id, connector).catch((error): End => ({ state: 'paused', error: messageOf(error) }));
  const isOpen = end.state === 'paused' && hasOpenEnds(plans.read(id));
  const known = isOpen ? { state: 'uncertain' as const, error: end.error ?? UNKNOWN } : end;
  await tellProduct(connector, await plans.change(id, { ...known, pause_requested: undefined }));
}

async function run(id: string, connector: Connector): Promise<End> {
  const { plans } = connector;
  const { job_id, request_id, producer } = plans.read(id);
  // Only one producer makes the images of an order.
  await actOn(connector, job_id, 'claim', { request_id, producer });
  const refused: Refused = new Map();
  for (;;) {
    const stopped = (await makeImages(id, connector, refused)) ?? (await checkImages(id, connector));
    if (stopped) return stopped;
    const { slots } = plans.read(id);
    const failed = slots.filter((slot): slot is FinishedSlot => slot.asset !== undefined && !hasPassed(slot));
    const left = failed.filter(({ quality_retries = 0 }) => quality_retries < MOST_RETRIES);
    const again = left.filter(({ fits_set }) => !fits_set);
    if (again.length > 0) await prepareRetries(id, again, connector);
    else if (slots.some(slot => refused.has(slot.id) && !isLost(slot))) return pausedBy(refused);
    // The seller has agreed to other images only.
    else if (left.length > 0) return { state: 'paused', error: oddText(left, slots) };
    else if (failed.length > 0 || slots.some(isLost))
      return { state: 'manual_review', error: failedText(failed, slots) };
    else {
      const end = await checkSet(id, connector);
      if (end) return end;
    }
  }
}

function pausedBy(refused: Refused): End {
  return { state: 'paused', error: textOf([...refused.values()]) };
}

/** Images with the same problem share a sentence. */
function textOf(problems: Problem[]): string {
  return [...Map.groupBy(problems, ({ error }) => error)]
    .map(([error, same]) => `第 ${same.map(({ number }) => number).join('、')} 张：${error}`)
    .join('；');
}

/** Makes the images that aren't there yet, one after the other. */
async function makeImages(id: string, connector: Connector, refused: Refused): Promise<End | undefined> {
  const { plans } = connector;
  for (const { id: slot_id } of plans.read(id).slots) {
    if (isStopping(id, connector)) return PAUSED;
    const plan = plans.read(id);
    const slot = plan.slots.find(slot => slot.id === slot_id) as ConnectorSlot;
    if (refused.has(slot_id) || isLost(slot)) continue;
    const { request } = await checkExecutionPreconditions(connector, plan);
    if (slot.asset) {
      await requireImage(plan, slot, request, connector);
      continue;
    }
    checkProfileDrift(plan, await connector.channels.list());
    const done = plan.slots.filter(({ asset }) => asset).length;
    const evidence = `正在制作第 ${done + 1}/${plan.slots.length} 张图片`;
    await postJobStatus(connector, plan, 'working', evidence);
    // The seller may have paused while this was checked.
    if (isStopping(id, connector)) return PAUSED;
    const made = await generateSlotImage(plan, slot, request, connector);
    if (made.state === 'made') continue;
    const problem = { number: numberOf(slot, plan), error: made.error };
    if (made.state === 'stopped') {
      const isOpen = plans.read(id).slots.some(isUnanswered);
      return isOpen
        ? { state: 'uncertain', error: textOf([problem]) }
        : { state: 'paused', error: made.error };
    }
    refused.set(slot_id, { ...problem, wasted: made.wasted });
    const wasted = [...refused.values()].filter(({ wasted }) => wasted).length;
    if (wasted === MOST_WASTED) {
      const { state, error } = pausedBy(refused);
      return { state, error: `${error}。其他图片可能也会白付费，请先核对图片服务，再继续做图` };
    }
  }
  return undefined;
}

/** An image that is there can be deleted or changed by anybody. It comes back for nothing. */
export async function requireImage(
  plan: ConnectorPlan,
  slot: ConnectorSlot,
  request: ProductionRequest,
  connector: Connector,
): Promise<void> {
  const { path = '', sha256 } = slot.asset ?? {};
  const file = insideFolder(request.output_directory, path);
  if ((await currentDigest(file, connector.known)) === sha256) return;
  await restoreImage(plan, slot, request, connector).catch(cause => {
    const lost = `第 ${numberOf(slot, plan)} 张图片的文件已被改动或删除，没有恢复成功：${messageOf(cause)}`;
    throw Object.assign(refuse(`${lost}。也可以在图片规划里修改或删除这一张，再重新做图`), { cause });
  });
}

/** Has each new image checked. A single one without a verdict doesn't keep the others from theirs. */
async function checkImages(id: string, connector: Connector): Promise<End | undefined> {
  const { plans } = connector;
  const open: Problem[] = [];
  const unjudged: Problem[] = [];
  for (const { id: slot_id } of plans.read(id).slots) {
    const plan = plans.read(id);
    const slot = plan.slots.find(slot => slot.id === slot_id) as ConnectorSlot;
    if (!isUnchecked(slot)) continue;
    if (isStopping(id, connector)) return PAUSED;
    const { request } = await checkExecutionPreconditions(connector, plan);
    await postJobStatus(connector, plan, 'working', `正在检查第 ${numberOf(slot, plan)} 张图片`);
    try {
      const review = await reviewSlotQuality(plan, slot, request, connector);
      await plans.changeSlot(id, slot_id, {
        review,
        state: hasPassed({ ...slot, review }) ? 'completed' : 'downloaded',
        error: undefined,
      });
    } catch (error) {
      if (!(error instanceof ReviewFailure)) throw error;
      const state = error.isOpen ? 'qa_unknown' : 'downloaded';
      await plans.changeSlot(id, slot_id, { state, error: error.message });
      // The others would meet the same.
      if (error.end === 'not_sent')
        return isStopping(id, connector) ? PAUSED : { state: 'paused', error: error.message };
      (error.isOpen ? open : unjudged).push({ number: numberOf(slot, plan), error: error.message });
      if (open.length + unjudged.length === MOST_WASTED) break;
    }
  }
  if (open.length > 0) return { state: 'uncertain', error: textOf(open) };
  return unjudged.length > 0 ? { state: 'paused', error: textOf(unjudged) } : undefined;
}

function isUnchecked(slot: ConnectorSlot): slot is FinishedSlot {
  const { asset, review } = slot;
  // What the seller has sent back isn't looked at again.
  return asset !== undefined && review?.asset_sha256 !== asset.sha256;
}

/** Has the whole set checked. Images that don't fit the others are made again like those that have failed alone. */
async function checkSet(id: string, connector: Connector): Promise<End | undefined> {
  const { plans } = connector;
  const plan = plans.read(id);
  if (isSetReviewed(plan)) return { state: 'ready', error: undefined };
  if (isStopping(id, connector)) return PAUSED;
  const { request } = await checkExecutionPreconditions(connector, plan);
  await postJobStatus(connector, plan, 'working', '自动复核整套图片的版式、视觉DNA和文字一致性');
  try {
    const { status, failed_slot_ids, issues } = await reviewImageSet(plan, request, connector);
    if (status === 'passed') return { state: 'ready', error: undefined };
    if (failed_slot_ids.length === 0)
      return { state: 'manual_review', error: '套图复核未能定位具体失败图片槽，请人工核对整套图片' };
    const issue = `和整套图片不一致：${issues.join('；') || '版式或风格不同'}`;
    await plans.change(id, ({ slots }) => ({
      slots: slots.map(slot =>
        failed_slot_ids.includes(slot.id)
          ? { ...slot, state: 'downloaded', review: withIssue(slot.review, issue) }
          : slot,
      ),
    }));
    return undefined;
  } catch (error) {
    if (!(error instanceof ReviewFailure)) throw error;
    if (error.end === 'not_sent' && isStopping(id, connector)) return PAUSED;
    return { state: error.isOpen ? 'uncertain' : 'paused', error: error.message };
  }
}

function withIssue(review: SlotReview | undefined, issue: string): SlotReview | undefined {
  return (
    review && {
      ...review,
      passed: false,
      checks: { ...review.checks, issues: [...review.checks.issues, issue] },
    }
  );
}

/** Puts failed images aside, with what was wrong with them, and has them made again. */
async function prepareRetries(id: string, failed: FinishedSlot[], connector: Connector): Promise<void> {
  const { plans } = connector;
  const plan = plans.read(id);
  const { request } = await checkExecutionPreconditions(connector, plan);
  for (const slot of failed) await archive(slot, request.output_directory);
  await plans.change(id, ({ slots }) => ({
    slots: slots.map(slot => (failed.some(({ id }) => id === slot.id) ? withoutImage(slot) : slot)),
    // It was about the earlier images.
    set_qa: undefined,
  }));
}

function withoutImage(slot: ConnectorSlot): ConnectorSlot {
  const issues = slot.review?.checks.issues ?? [];
  return {
    ...slot,
    state: 'queued',
    production: { method: 'provider_full_edit' },
    retry_issues: issues.length > 0 ? [...issues] : [WRONG_PRODUCT],
    quality_retries: (slot.quality_retries ?? 0) + 1,
    ...{ asset: undefined, review: undefined, fits_set: undefined, attempt: undefined, error: undefined },
  };
}

/** All of them were paid. The seller may still want to see one. */
async function archive(slot: FinishedSlot, output_directory: string): Promise<void> {
  const { asset, review, attempt, quality_retries = 0 } = slot;
  const name = fileName(slot.id);
  const folder = (file: string) =>
    insideFolder(output_directory, ARCHIVE, `${name}-${quality_retries}`, file);
  const copies = { 'image.png': asset.path, 'original.png': `connector-originals/${name}.png` };
  for (const [file, path] of Object.entries(copies)) {
    // Somebody may have tidied up. The engine has each paid picture as well.
    const picture = await readIfPresent(insideFolder(output_directory, path));
    if (picture) await replaceFile(folder(file), picture);
  }
  await replaceFile(folder('review.json'), JSON.stringify({ asset, review, attempt }, null, 2));
}

/** Its place among all images, as the seller sees it. */
function numberOf({ id }: ConnectorSlot, { slots }: Pick<ConnectorPlan, 'slots'>): number {
  return slots.findIndex(slot => slot.id === id) + 1;
}

function oddText(odd: ConnectorSlot[], slots: readonly ConnectorSlot[]): string {
  return `第 ${numbersOf(odd, slots)} 张和重做的图片不一致。继续做图会重做这些图片，开始前会再问费用`;
}

function numbersOf(some: ConnectorSlot[], slots: readonly ConnectorSlot[]): string {
  return some.map(slot => numberOf(slot, { slots: [...slots] })).join('、');
}

function failedText(failed: ConnectorSlot[], slots: readonly ConnectorSlot[]): string {
  const lost = slots.flatMap((slot, index) =>
    isLost(slot) ? { number: index + 1, error: slot.error ?? '' } : [],
  );
  const reasons = lost.length > 0 ? [textOf(lost)] : [];
  if (failed.length > 0)
    reasons.unshift(`第 ${numbersOf(failed, slots)} 张重做 ${MOST_RETRIES} 次后仍没有通过检查`);
  return `${reasons.join('；')}。其余图片都已保留`;
}

/** Tells the product how its images stand now that nobody works on them, if it still wants them. */
export async function tellProduct(connector: Connector, plan: ConnectorPlan): Promise<void> {
  // Without the sidecar, the product can't be reached. It is back soon, and nobody waits for it.
  if (!(await isTold(connector, plan))) void tellLater(connector, plan);
}

async function tellLater(connector: Connector, plan: ConnectorPlan): Promise<void> {
  for (let tries = 0; tries < MOST_TRIES; tries += 1) {
    await new Promise(resolve => setTimeout(resolve, BETWEEN_TRIES_MS).unref());
    // The seller may have gone on with it already.
    const isPast = connector.isClosing() || connector.plans.read(plan.id).state !== plan.state;
    if (isPast || (await isTold(connector, plan))) return;
  }
}

/** A refusal is an answer, too. */
async function isTold(connector: Connector, plan: ConnectorPlan): Promise<boolean> {
  return postJobStatus(connector, plan, ...progressAt(plan)).then(
    () => true,
    ({ cause }) => cause instanceof Refusal,
  );
}

function progressAt({ state, error = '' }: End): [ProgressStatus, string] {
  if (state === 'ready') return ['manual_review', IMAGES_FINISHED];
  if (state === 'manual_review') return ['manual_review', error];
  if (state === 'uncertain') return ['uncertain', error];
  return error ? ['failed', error] : ['paused', '已暂停'];
}

/** Tells the product how far its images are. It refuses when they aren't wanted any more. */
async function postJobStatus(
  connector: Pick<Connector, 'service'>,
  { job_id, request_id, producer }: ConnectorPlan,
  status: ProgressStatus,
  evidence: string,
): Promise<void> {
  await actOn(connector, job_id, 'progress', { request_id, producer, status, evidence }).catch(cause => {
    throw Object.assign(new Refusal(`商品现在不能接收图片：${messageOf(cause)}`), { cause });
  });
}
