import { type Draft, type DraftForm, targetStores } from '../../contract/listings/drafts.ts';
import { LOSS } from '../../contract/money.ts';
import { RUN_PUBLISHED } from '../../contract/runs.ts';
import { sellerText } from '../../contract/seller-texts.ts';
import { productCode } from '../../contract/skus/codes.ts';
import { hasOwnPrices } from '../../contract/skus/matrix.ts';
import { shortStoreName } from '../../contract/stores.ts';
import { TASK_PHASE_LABELS } from '../../contract/task-phases.ts';
import { MARKED_DONE, type TaskExecutionStatus } from '../../contract/tasks.ts';
import { CREATION_UNFINISHED } from '../builder/create-and-start.ts';
import {
  type BuilderStatusMessage,
  type EditorState,
  KEEP_AS_TASK,
  PUBLISH,
} from '../builder/draft-editor/index.ts';
import { draftStanding, isPublished, isUnderWay } from '../builder/draft-standing.ts';
import { priceRange, soldAtLoss } from '../builder/store-prices-and-stocks.ts';
import type { Tone } from '../kit/tones.tsx';
import { areBeingMade, areMadeHere, hasFinishedImages } from '../plan/image-progress.ts';
import { STILL_MADE } from '../plan/images/stop-images.ts';
import type { PlannedJob } from '../plan/open-product/index.ts';
import { ACTIONS, type Preparing, pricesOf } from './listing-actions.ts';
import type { Obstacle } from './obstacles.ts';
import { isDone, type ListingStep, nextStep, type StepKey } from './steps.ts';

/** What the page says first about the listing, and which of its buttons can be used. */
export interface Verdict {
  tag: string;
  tone: Tone;
  text: string;
  /** What the text is about. Its ways out stand beside it. */
  step?: ListingStep;
  /** Undefined when there is nothing to prepare. */
  canPrepare?: boolean;
  canKeep: boolean;
  canPublish: boolean;
}

interface Sent extends Pick<EditorState, 'busy' | 'message'> {
  job: PlannedJob;
  draft: Draft;
}

interface Situation extends Sent, Pick<EditorState, 'stores' | 'check' | 'checkCurrent'> {
  obstacle: Obstacle | null;
  steps: ListingStep[];
  /** Why the last automatic check has failed. */
  checkFailure: string;
  preparing: Preparing;
  /** Nobody knows whether the product record was created. */
  inDoubt: boolean;
}

type Saying = [tag: string, tone: Tone, text: string];

export function verdictOf(situation: Situation): Verdict {
  const { job, draft } = situation;
  const awaited = awaitedStep(situation);
  if (awaited) return verdict(awaited);
  const { obstacle, steps, check, preparing } = situation;
  const next = nextStep(steps);
  const message = lastMessage(situation);
  if (message?.kind === 'loading') {
    const canPrepare = next && draft.state === 'editing' ? false : undefined;
    return verdict(['处理中', 'info', preparing.work || message.text], { canPrepare });
  }
  if (isWithStores(situation)) return verdict(publicationOf(situation));
  const begun = BEGUN[draft.state];
  if (begun) {
    // After a failure, the seller still has to know how far the listing is.
    const [tag, tone, text] = ending(message, begun, message?.kind === 'error' ? begun[2] : '');
    return verdict([tag, tone, text + publicationIn(situation)], {
      canKeep: draft.state === 'syncing',
      canPublish: true,
    });
  }
  if (obstacle) return verdict(['方案有变化', 'warning', sellerText(obstacle.text)]);
  const isComplete = steps.every(isDone);
  // Until the product was read after the last edit, nobody knows whether all steps are still done.
  const isKnown = situation.checkCurrent && job.revision === draft.revision;
  const canPublish = isComplete && isKnown && check?.errors.length === 0;
  // A listing can't be kept with a SKU that has no text yet.
  const canKeep = job.preparation.listing_handoff?.ready === true;
  const isPreparedNext = next?.state === 'next';
  const does = isPreparedNext ? preparationOf(situation) : canPublish ? publicationIn(situation) : '';
  // A lost answer doesn't matter when it was the last one.
  const last = message?.text === INTERRUPTED && !next ? undefined : message;
  // Without its images, a listing can be kept, but nobody can come back and publish it.
  const isKept = last?.kind === 'success' && !isComplete;
  const now = sayingOf(situation, isComplete, isKept);
  const saying = situation.inDoubt ? doubt(draft, does) : ending(isKept ? undefined : last, now, does);
  return verdict(saying, {
    step: shownStep(steps),
    canPrepare: next && next.task !== undefined,
    canPublish,
    canKeep: canKeep && targetStores(draft.form).length > 0 && (!isComplete || canPublish),
  });
}

function verdict([tag, tone, text]: Saying, can: Partial<Verdict> = {}): Verdict {
  return { tag, tone, text, canKeep: false, canPublish: false, ...can };
}

/**
 * Whether only the publish tasks lead on. The draft may tell it before the product was read again, and the seller may have
 * marked tasks as done that were never started.
 */
export function isWithStores({ job, draft }: Pick<Sent, 'job' | 'draft'>): boolean {
  const isBegun = isPublished(draft) || isUnderWay(draft) || Boolean(job.runtime?.length);
  return draft.state === 'ready' && isBegun;
}

/** How the last use of a final button went. */
function finalMessage({ draft, message }: Pick<Sent, 'draft' | 'message'>): BuilderStatusMessage | undefined {
  const isFinal = message?.id === draft.id && [PUBLISH, KEEP_AS_TASK].includes(message.label);
  return isFinal ? message : undefined;
}

const INTERRUPTED = '准备中断了，做好的都保留着。';

/** The same for all buttons of the bar. What the others have done shows in the steps. */
function lastMessage(sent: Pick<Sent, 'job' | 'draft' | 'message'>): BuilderStatusMessage | undefined {
  const { draft, message } = sent;
  const isOfStep = message?.id === draft.id && Object.values<string>(ACTIONS).includes(message.label);
  if (!isOfStep || message.kind === 'success') return finalMessage(sent);
  // Nothing has failed: it only has to wait until that image is there.
  if (message.text.endsWith(STILL_MADE))
    return areBeingMade(sent.job) ? { ...message, kind: 'warning', text: STILL_MADE } : undefined;
  // All of it can be done again without harm, so nothing is in doubt.
  const isInterrupted = message.label === ACTIONS.prepare && message.kind === 'warning';
  return isInterrupted ? { ...message, text: INTERRUPTED } : message;
}

/** What the text is about. Whatever that is, the seller can take their own images as long as there are no others. */
function shownStep(steps: ListingStep[]): ListingStep | undefined {
  const shown = nextStep(steps) ?? steps.find(step => !isDone(step));
  const hasOther = steps.some(step => step !== shown && step.ways?.includes('own'));
  return shown && hasOther ? { ...shown, ways: [...(shown.ways ?? []), 'own'] } : shown;
}

/** Says how the last step has ended, as long as nothing has changed since, and what the next one does. */
function ending(message: BuilderStatusMessage | undefined, saying: Saying, next: string): Saying {
  if (!message) return saying;
  const [tag, tone] = saying;
  const text = next ? `${message.text.replace(/。$/, '')}。${next}` : message.text;
  return message.kind === 'error' ? ['没有完成', 'error', text] : [tag, tone, text];
}

/** What is left to do once the product record was asked for. The draft can't change any more. */
const BEGUN: Partial<Record<Draft['state'], Saying>> = {
  syncing: ['创建未完成', 'warning', CREATION_UNFINISHED],
  created: [
    '已创建',
    'success',
    '已保存为待上架任务，还没有加入上架列表。确认发布后，会加入列表并开始上架。',
  ],
  ready: ['待上架', 'neutral', '已加入上架列表，尚未执行发布。确认发布后转到上架任务并开始。'],
};

/** A final step was sent, maybe before the page was opened, and its answer hasn't come yet. */
export function awaitedStep({ job, draft, busy, message }: Sent): Saying | null {
  const { in_work, commit_started, authorize_started } = job;
  const isOther = busy && !finalMessage({ draft, message });
  if (!in_work || !commit_started || isOther || draft.state === 'ready') return null;
  const patience = '最长要等 15 分钟。可以先去其他页面，不会重复创建。';
  if (draft.state !== 'created') return ['创建中', 'info', `正在创建商品记录，${patience}`];
  if (authorize_started) return ['加入中', 'info', `正在加入上架列表，${patience}`];
  return ['已创建', 'info', `商品记录已创建，还在等最后的答复，${patience}`];
}

/** How far the stores are, in the same words as on the other pages. */
function publicationOf({ job, draft }: Sent): Saying {
  const { runtime = [] } = job;
  const stores = job.task_keys?.length || targetStores(draft.form).length;
  const published = draft.publication?.published_in.length ?? runtime.filter(isTaken).length;
  if (isPublished(draft) || (!draft.publication && published === stores))
    return [TASK_PHASE_LABELS.success, 'success', `已上架到 ${published} 家店铺`];
  const text = `${published}/${stores} 家店铺已上架，其余请在上架任务中查看`;
  if (draft.publication) {
    const { text: tag, tone } = draftStanding(draft);
    return [tag, tone, text];
  }
  // Another sidecar tells only what has become of each task.
  return runtime.some(({ is_live }) => is_live)
    ? [TASK_PHASE_LABELS.running, 'info', text]
    : ['待处理', 'warning', text];
}

function isTaken({ display_status, manual_state }: TaskExecutionStatus): boolean {
  return display_status === RUN_PUBLISHED || manual_state?.status === MARKED_DONE;
}

function doubt(draft: Draft, does: string): Saying {
  const place = `请先在飞书商品表里查找 ${productCode(draft)}，再决定是否继续。`;
  return ['待核对', 'warning', `结果未知：商品记录可能已经创建。${place}${does}`];
}

function sayingOf(situation: Situation, isComplete: boolean, isKept: boolean): Saying {
  const { job, draft, steps, preparing, check, checkCurrent, checkFailure } = situation;
  const next = nextStep(steps);
  const kept = isKept ? '已保存为待上架任务。' : '';
  if (next?.state === 'next')
    return ['待准备', 'warning', `${kept}${preparationOf(situation)}现在还不会发布。`];
  if (next) {
    const isAdded = next.key === 'images' || next.ways?.includes('certificate');
    const after = isAdded ? '添加后自动继续准备。' : '处理后自动继续准备。';
    const goesOn = preparing.waitsWith === pricesOf(draft.form) ? after : '';
    return [
      next.tag?.tag ?? '待补齐',
      next.tag?.tone ?? 'warning',
      `${kept}${next.need?.replace(/。$/, '')}。${next.task ? `可以再点“${ACTIONS.prepare}”。` : goesOn}`,
    ];
  }
  if (!isComplete) {
    const { tag, tone } = steps.find(step => !isDone(step))?.tag ?? { tag: '等图片', tone: 'warning' };
    const may = isKept ? '' : '；可以先保存为待上架任务';
    return [tag, tone, `${kept}图片待完成，任务尚不可发布${may}。`];
  }
  if (checkFailure) return ['待检查', 'warning', checkFailure];
  if (!checkCurrent || !check || job.revision !== draft.revision)
    return ['检查中', 'info', '正在按所选店铺审核资料…'];
  const [error] = check.errors;
  if (error) return ['待补齐', 'warning', `资料审核发现 ${check.errors.length} 处需要处理：${error}`];
  const where = publicationIn(situation);
  if (check.requires_confirmation || check.warnings.length > 0)
    return ['待确认', 'warning', `${where}资料审核发现预警，创建前将一次性确认`];
  return ['可以发布', 'success', `${where}所选店铺资料审核通过，可保存为待上架任务或确认发布。`];
}

/** What the seller agrees to when they have the content prepared. */
function preparationOf({ job, draft: { form }, steps }: Situation): string {
  const taskOf = (step: StepKey) => steps.find(({ key, state }) => key === step && state === 'next')?.task;
  const isTyped = hasOwnPrices(job.preparation);
  const prices = isTyped ? `售价 ${priceRange(form)}` : '按计价方式算出的售价';
  const content = taskOf('content');
  const parts = [
    taskOf('store') && '核对店铺要求',
    content && (content === 'prices' ? `确认新的${prices}` : `确认${prices}`),
    taskOf('images') && imagesToOrder(job),
  ].filter(Boolean);
  const last = parts.pop();
  const sentence = `“${ACTIONS.prepare}”会${[parts.join('，'), last].filter(Boolean).join('，并')}。`;
  const isReset = content && !isTyped && offersOf(form).some(({ price }) => price);
  return isReset ? `${sentence}售价有变化的SKU，单店价格恢复默认。` : sentence;
}

/** Nothing is paid before the seller agrees to it. */
function imagesToOrder(job: PlannedJob): string {
  if (areMadeHere(job) && hasFinishedImages(job)) return '安排更新图片（没有变化的会沿用，开始前再问费用）';
  const order = `安排制作 ${job.preparation.image_layers?.plan.count ?? 0} 张图片`;
  return areMadeHere(job) ? `${order}（开始前再问费用）` : order;
}

/** What single stores charge and have, where that differs from the others. */
function offersOf({ store_overrides = {} }: DraftForm) {
  return Object.values(store_overrides).flatMap(offers => Object.values(offers));
}

/** The stores may have been chosen by the program, so they are named before they publish anything. */
function publicationIn({ draft: { form }, stores }: Situation): string {
  const ids = targetStores(form);
  const known = stores?.filter(({ record_id }) => ids.includes(record_id)) ?? [];
  const codes = known.map(shortStoreName);
  // Their list wasn't read yet, or they are gone from it.
  if (known.length < ids.length) codes.push(`${ids.length - known.length} 家未知店铺`);
  const { skus = [] } = form;
  const loss = soldAtLoss(form).length > 0 ? `（有${LOSS}）` : '';
  const prices = priceRange(form) && `，售价 ${priceRange(form)}${loss}`;
  return `将在 ${codes.join('、')} 上架 ${skus.length} 个SKU${prices}。`;
}
