import type { PayloadOf } from '../../contract/commands/index.ts';
import { isDrawnHere, isPaidFor, retriesLeft } from '../../contract/images/costs.ts';
import type { RejectedSlot } from '../../contract/images/decisions.ts';
import { withParts } from '../../contract/images/painted-parts.ts';
import { LONGEST_REASON } from '../../contract/limits.ts';
import { modelPriceNow } from '../../contract/model-price.ts';
import { asList, isRecord } from '../../contract/payload.ts';
import type { JobView } from '../../contract/products/listing-jobs.ts';
import { hasBegunImages, type ProductionRequest } from '../../contract/products/orders.ts';
import { NOT_OPEN_YET } from '../../contract/recognized-messages.ts';
import { refuse } from '../../platform/refusal.ts';
import { approvalQuestion } from './approval-question.ts';
import type { Connector } from './connector-options.ts';
import { createImagePlan, type PlanWish, requireProducer } from './create-plan.ts';
import { isCarriedOut, readExtraRetry, requireLastResort, withExtraTry } from './decisions/extra-retry.ts';
import { costNotice, expectedCosts } from './expected-costs.ts';
import { changePictures, findPicture, hasPassed, isPaidHere, isPart, isUnanswered } from './image-state.ts';
import { requireInputs, validateFrozenPlan } from './incomplete-plan.ts';
import type { ConnectorPlan, ConnectorSlot } from './plan-fields.ts';
import { actOn, findOrder } from './product-order.ts';
import { hasOpenEnds, takeUpAnswers } from './recover-plan.ts';
import { requireImage } from './restore-lost-image.ts';
import { takeOverImages } from './reuse-earlier-images.ts';
import { checkExecutionPreconditions, checkProfileDrift, requireShown } from './unchanged-since-order.ts';
import { usualWish } from './unplanned-images.ts';

export type RunWish = PayloadOf<'sop.image_run'>;

/** Whether the plan may begin now, and what the seller should know. */
export interface Approval {
  plan: ConnectorPlan;
  begins: boolean;
  cancelled?: true;
  notice?: string;
}

/** What can be sent with a run, but isn't possible yet. */
const LATER: Record<string, string> = {
  provider_ai_label: '服务商的AI标识',
  provider_label_positions: '服务商的AI标识',
};
const CONTINUED = '已按当前商品资料接续图片计划；旧记录保留，请确认当前计划及费用后开始。';

/** Checks that a plan can go on, and asks the seller. Nothing of it is stored before they agree. */
export async function approveRun(wish: RunWish, connector: Connector): Promise<Approval> {
  const { plans, channels, ask } = connector;
  for (const [key, feature] of Object.entries(LATER))
    if (isGiven((wish as unknown as Record<string, unknown>)[key]))
      throw refuse(`${feature}${NOT_OPEN_YET}`, 503);
  const shown = plans.read(wish.plan_id);
  requireShown(wish, shown);
  const retry = readExtraRetry(wish);
  const isKnown = retry && isCarriedOut(retry, shown, plans.readAll());
  if (isKnown || shown.state === 'accepted') return { plan: shown, begins: false };
  const order = await findOrder(connector, shown);
  if (order?.request.state === 'stale') return continueOrder(shown, connector);

  await stopOutdated(shown.job_id, order?.job, connector);
  requireStopped(shown, plans.ofJob(shown.job_id));
  // Earlier plans may have finished some since this one was made.
  const plan = await takeUpAnswers(await takeOverImages(shown, connector), connector);
  const rejected = await checkRun(wish, connector);
  const at = new Date().toISOString();
  const agreedTo = (current: ConnectorPlan): ConnectorPlan => {
    const tried = retry ? withExtraTry(current, retry) : current;
    return { ...tried, slots: changePictures(tried.slots, slot => sentBack(slot, rejected, at)) };
  };
  const agreed = agreedTo(plan);
  const { paid, checks } = expectedCosts(agreed);
  // Earlier plans may have made and checked all of it. Then nobody has to agree to anything.
  const isFree = paid[1] + checks[1] === 0;
  if (isFree && plan.state === 'ready') return { plan, begins: false };

  const others = plans.ofJob(plan.job_id).filter(({ id }) => id !== plan.id);
  // The seller may have noted another price since the plan was made.
  const channel = (await channels.list()).find(({ id }) => id === plan.profile.id) ?? plan.profile;
  const priced = { ...agreed, cost_notice: costNotice(channel) };
  const question = approvalQuestion(priced, others, order?.request.input.name ?? '', {
    ...connector,
    modelPrice: await modelPriceNow(connector.invoke),
    hasOthers: await hasOthers(plan, order?.job, connector),
  });
  if (!isFree && (await ask(question)) !== 1) return { plan, begins: false, cancelled: true };
  // The question may have been open for long.
  await checkRun(wish, connector);
  const started = await plans.change(plan.id, current => ({
    ...agreedTo(current),
    state: 'working',
    approved_at: new Date().toISOString(),
    error: undefined,
    pause_requested: undefined,
  }));
  return { plan: started, begins: true };
}

/** Whether the plan could do without its main images, once the listing gets those that were made with one click. */
async function hasOthers(
  { job_id, image_system_version }: ConnectorPlan,
  job: JobView | undefined,
  connector: Connector,
): Promise<boolean> {
  // Only designed images don't need each other.
  if (image_system_version !== 2 || hasBegunImages(job?.preparation ?? {})) return false;
  return connector.hasOtherMainImages(job_id);
}

/** Fails when a plan can't go on as it is now. Returns the images that the seller wants made again. */
async function checkRun(wish: RunWish, connector: Connector): Promise<RejectedSlot[]> {
  const { plans, channels, isClosing } = connector;
  if (isClosing()) throw refuse('软件正在退出或更新，没有开始做图');
  const plan = plans.read(wish.plan_id);
  requireShown(wish, plan);
  if (plan.receipt) throw refuse('图片正在放进商品，现在不能再做图，请稍后再试');
  const { request } = await checkExecutionPreconditions(connector, plan);
  requireProducer(request, plan.producer);
  if (withParts(plan.slots).some(({ production }) => isPaidFor(production)))
    checkProfileDrift(plan, await channels.list());
  requireInputs(plan, request.input);
  validateFrozenPlan(plan, request.input);
  requireSettled(plan, plans.ofJob(plan.job_id));
  if (wish.extra_retry) requireLastResort(wish.extra_retry, plan);
  const rejected = await checkRejected(wish, plan, request, connector);
  // An image that is drawn here may only need another background.
  const isRepainted = rejected.some(({ id }) => isPart(findPicture(plan, id) as ConnectorSlot));
  if (plan.state === 'manual_review' && !wish.extra_retry && !isRepainted)
    throw refuse('产品一致性质检已达到重试上限，请先人工修正方案并确认新版本');
  return rejected;
}

function isGiven(value: unknown): boolean {
  return isRecord(value) ? Object.keys(value).length > 0 : value !== undefined && value !== false;
}

/** Nothing is sent as long as nobody knows what has become of the same image before, here or in another plan. */
function requireSettled(plan: ConnectorPlan, all: ConnectorPlan[]): void {
  if (hasOpenEnds(plan))
    throw refuse('有图片的结果未知，可能已经扣费。核对之前不会重发，也不会继续制作其他图片');
  const others = all.filter(({ id }) => id !== plan.id);
  const isBegun = (slot: ConnectorSlot) => isPaidHere(slot) && slot.state !== 'rejected';
  const isTaken = ({ state, slots }: ConnectorPlan) => state === 'working' || withParts(slots).some(isBegun);
  if (others.some(other => other.request_id === plan.request_id && isTaken(other)))
    throw refuse('这些图片已经用另一个渠道开始制作。请用原来的渠道继续，以免重复付费');
  requireStopped(plan, all);
}

/** The product doesn't want these images any more. Their plan would notice that, but not while it waits for a busy model. */
async function stopOutdated(job_id: string, job: JobView | undefined, { plans }: Connector): Promise<void> {
  const isOutdated = ({ state, request_id }: ConnectorPlan) =>
    state === 'working' && job?.preparation?.requests?.[request_id]?.state === 'stale';
  for (const { id } of plans.ofJob(job_id).filter(isOutdated))
    await plans.change(id, ({ state }) => (state === 'working' ? { pause_requested: true } : {}));
}

/** An image that another plan works on would be paid twice. That plan stops soon, and then the image is taken over. */
function requireStopped(plan: ConnectorPlan, all: ConnectorPlan[]): void {
  const busy = all.filter(({ id, state }) => id !== plan.id && state === 'working');
  const isPaid = (slot: ConnectorSlot) => slot.asset || isUnanswered(slot) || slot.state === 'received';
  const paid = busy.flatMap(({ slots }) => withParts(slots)).filter(isPaid);
  const known = new Set(paid.map(({ content_digest }) => content_digest));
  if (withParts(plan.slots).some(({ asset, content_digest }) => !asset && known.has(content_digest)))
    throw refuse('有图片还在按原来的规划制作，请等它做完，再开始做图');
}

/** Only images that the seller has seen, and that have a try left. */
async function checkRejected(
  { rejected_slots: rejected, extra_retry }: RunWish,
  plan: ConnectorPlan,
  request: ProductionRequest,
  connector: Connector,
): Promise<RejectedSlot[]> {
  const wishes = asList(rejected).filter(isRecord) as unknown as RejectedSlot[];
  if (new Set(wishes.map(({ id }) => id)).size < asList(rejected).length)
    throw refuse('要重做的图片有重复或无效，请重新选择', 400);
  for (const { id, asset_sha256, reason } of wishes) {
    const slotOf = (plan: ConnectorPlan) => findPicture(plan, id);
    const slot = slotOf(plan);
    if (typeof reason !== 'string' || reason.trim() === '' || reason.length > LONGEST_REASON)
      throw refuse(`请填写重做原因，最多 ${LONGEST_REASON} 字`, 400);
    if (slot && isDrawnHere(slot.production))
      throw refuse('这张图片由本机绘制，重做也一样。请在方案里换照片或改文字，再重新采用');
    if (slot?.asset) await requireImage(plan, slot, request, connector);
    const isSeen = slotOf(connector.plans.read(plan.id))?.asset?.sha256 === asset_sha256;
    if (!slot || !isSeen) throw refuse('要重做的图片有变化，请核对现在的图片后再重做');
    if (!extra_retry && retriesLeft(slot) === 0)
      throw refuse(`这张图片已经重做 ${slot.quality_retries} 次。要再做一次，请在这张图片里单独确认费用`);
  }
  return wishes;
}

/** The image as the seller has agreed to it: one that has failed, or that they send back, is made again. */
function sentBack(slot: ConnectorSlot, rejected: RejectedSlot[], at: string): Partial<ConnectorSlot> {
  const wish = rejected.find(({ id }) => id === slot.id);
  // As long as nobody has checked a picture that was made elsewhere, nobody knows whether another one is wanted.
  const isKept = hasPassed(slot) || (slot.replacement && !slot.review);
  if (!wish) return isKept ? {} : { fits_set: false };
  return {
    state: 'downloaded',
    fits_set: false,
    review: {
      passed: false,
      anchor_verified: false,
      manual_rejected: true,
      previous_review: slot.review ?? null,
      asset_sha256: wish.asset_sha256,
      checks: { issues: [wish.reason.trim()] },
      at,
    },
  };
}

/** The product has changed since its images were planned. As long as nothing was made, they are ordered and planned anew. */
async function continueOrder(plan: ConnectorPlan, connector: Connector): Promise<Approval> {
  const { plans } = connector;
  const next = plans.readAll().find(({ id }) => id === plan.replaced_by);
  if (next) return { plan: next, begins: false, notice: CONTINUED };
  if (withParts(plan.slots).some(isPaidHere))
    throw refuse(
      '商品资料有改动，这些图片已经停止制作。请按新资料重新开始做图，没有变化的图片会沿用，不再付费',
    );
  const { job_id, profile } = plan;
  const { revision, preparation } = (await findOrder(connector, plan))?.job ?? {};
  const shown = { revision, preparation_revision: preparation?.revision };
  const isPlanned = preparation?.operation_plan?.adopted !== undefined;
  const answer = isPlanned
    ? await actOn(connector, job_id, 'image_prepare', shown)
    : await actOn(connector, job_id, 'request', { ...shown, module: 'images' });
  const { image_request_id, id } = isRecord(answer) ? answer : {};
  const wish: PlanWish = {
    id: job_id,
    request_id: String(isPlanned ? image_request_id : id),
    profile_id: profile.id,
    ...(!isPlanned && usualWish(plan.slots)),
  };
  const created = await createImagePlan(wish, connector);
  await plans.change(plan.id, { replaced_by: created.id });
  return { plan: created, begins: false, notice: CONTINUED };
}
