import { type Draft, type DraftForm, targetStores } from '../../contract/listings/drafts.ts';
import { LOSS } from '../../contract/money.ts';
import { RUN_PUBLISHED } from '../../contract/runs.ts';
import { productCode } from '../../contract/skus/codes.ts';
import { hasOwnPrices } from '../../contract/skus/skus-from-tables.ts';
import { shortStoreName } from '../../contract/stores.ts';
import { TASK_PHASE_LABELS } from '../../contract/task-phases.ts';
import { MARKED_DONE, type TaskExecutionStatus } from '../../contract/tasks.ts';
import { soldAtLoss } from '../builder/below-cost-question.ts';
import { CREATION_UNFINISHED } from '../builder/create-and-start.ts';
import {
  type BuilderStatusMessage,
  type EditorState,
  KEEP_AS_TASK,
  PUBLISH,
} from '../builder/draft-editor/index.ts';
import { draftStanding, isPublished } from '../builder/draft-standing.ts';
import { priceRange } from '../builder/store-prices-and-stocks.ts';
import type { Tone } from '../kit/state-colors.tsx';
import { areBeingMade, areMadeHere, hasFinishedImages } from '../plan/image-progress.ts';
import { STILL_MADE } from '../plan/images/stop-images.ts';
import type { PlannedJob } from '../plan/open-product/index.ts';
import { ACTIONS, type Preparing, pricesOf } from './prepare-and-publish.ts';
import { isDone, type ListingStep, nextStep, type StepKey } from './steps-before-publishing.ts';
import type { Obstacle } from './unusable-plan.ts';

export interface Sent extends Pick<EditorState, 'busy' | 'message'> {
  job: PlannedJob;
  draft: Draft;
}

export interface Situation extends Sent, Pick<EditorState, 'stores' | 'check' | 'checkCurrent'> {
  obstacle: Obstacle | null;
  steps: ListingStep[];
  /** Why the last automatic check has failed. */
  checkFailure: string;
  preparing: Preparing;
  /** Nobody knows whether the product record was created. */
  inDoubt: boolean;
}

export type Saying = [tag: string, tone: Tone, text: string];

export const INTERRUPTED = '准备中断了，做好的都保留着。';

/** What is left to do once the product record was asked for. The draft can't change any more. */
export const BEGUN: Partial<Record<Draft['state'], Saying>> = {
  syncing: ['创建未完成', 'warning', CREATION_UNFINISHED],
  created: [
    '已创建',
    'success',
    '已保存为待上架任务，还没有加入上架列表。确认发布后，会加入列表并开始上架。',
  ],
  ready: ['待上架', 'neutral', '已加入上架列表，尚未执行发布。确认发布后转到上架任务并开始。'],
};

/** How the last use of a final button went. */
function finalMessage({ draft, message }: Pick<Sent, 'draft' | 'message'>): BuilderStatusMessage | undefined {
  const isFinal = message?.id === draft.id && [PUBLISH, KEEP_AS_TASK].includes(message.label);
  return isFinal ? message : undefined;
}

/** The same for all buttons of the bar. What the others have done shows in the steps. */
export function lastMessage(sent: Pick<Sent, 'job' | 'draft' | 'message'>): BuilderStatusMessage | undefined {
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

/** Says how the last step has ended, as long as nothing has changed since, and what the next one does. */
export function ending(message: BuilderStatusMessage | undefined, saying: Saying, next: string): Saying {
  if (!message) return saying;
  const [tag, tone] = saying;
  const text = next ? `${message.text.replace(/。$/, '')}。${next}` : message.text;
  return message.kind === 'error' ? ['没有完成', 'error', text] : [tag, tone, text];
}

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
export function publicationOf({ job, draft }: Sent): Saying {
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

export function isTaken({ display_status, manual_state }: TaskExecutionStatus): boolean {
  return display_status === RUN_PUBLISHED || manual_state?.status === MARKED_DONE;
}

export function doubt(draft: Draft, does: string): Saying {
  const place = `请先在飞书商品表里查找 ${productCode(draft)}，再决定是否继续。`;
  return ['待核对', 'warning', `结果未知：商品记录可能已经创建。${place}${does}`];
}

export function sayingOf(situation: Situation, isComplete: boolean, isKept: boolean): Saying {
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
export function preparationOf({ job, draft: { form }, steps }: Situation): string {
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
export function offersOf({ store_overrides = {} }: DraftForm) {
  return Object.values(store_overrides).flatMap(offers => Object.values(offers));
}

/** The stores may have been chosen by the program, so they are named before they publish anything. */
export function publicationIn({ draft: { form }, stores }: Situation): string {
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
