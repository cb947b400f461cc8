import { type Draft, targetStores } from '../../contract/drafts.ts';
import { productCode } from '../../contract/product-codes.ts';
import { RUN_PUBLISHED } from '../../contract/runs.ts';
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
import type { Tone } from '../kit/tones.tsx';
import type { PlannedJob } from '../plan/open-product/index.ts';
import type { Obstacle } from './obstacles.ts';
import { isDone, type ListingStep } from './steps.ts';

/** What the page says first about the listing, and which of its two final buttons can be used. */
export interface Verdict {
  tag: string;
  tone: Tone;
  text: string;
  canKeep: boolean;
  canPublish: boolean;
}

interface Sent extends Pick<EditorState, 'busy' | 'message'> {
  job: PlannedJob;
  draft: Draft;
}

interface Situation extends Sent, Pick<EditorState, 'check' | 'checkCurrent'> {
  obstacle: Obstacle | null;
  steps: ListingStep[];
  /** Why the last automatic check has failed. */
  checkFailure: string;
  /** Nobody knows whether the product record was created. */
  inDoubt: boolean;
}

type Saying = [tag: string, tone: Tone, text: string];

export function verdictOf(situation: Situation): Verdict {
  const { job, draft } = situation;
  const awaited = awaitedStep(situation);
  if (awaited) return verdict(awaited);
  const message = finalMessage(situation);
  if (message?.kind === 'loading') return verdict(['处理中', 'info', message.text]);
  if (isWithStores(situation)) return verdict(publicationOf(situation));
  const begun = BEGUN[draft.state];
  if (begun) {
    // After a failure, the seller still has to know how far the listing is.
    const saying = ending(message, begun, `。${begun[2]}`);
    return verdict(saying, { canKeep: draft.state === 'syncing', canPublish: true });
  }
  const { obstacle, steps, check } = situation;
  if (obstacle) return verdict(['方案有变化', 'warning', obstacle.text]);
  const isComplete = steps.every(isDone);
  // Until the product was read after the last edit, nobody knows whether all steps are still done.
  const isKnown = situation.checkCurrent && job.revision === draft.revision;
  const canPublish = isComplete && isKnown && check?.errors.length === 0;
  // A listing can't be kept with a SKU that has no text yet.
  const canKeep = job.preparation.listing_handoff?.ready === true;
  const saying = sayingOf(situation, isComplete);
  return verdict(situation.inDoubt ? doubt(draft) : ending(message, saying), {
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
  const isFinal = message?.id === draft.id && [PUBLISH, KEEP_AS_TASK].includes(message.label ?? '');
  return isFinal ? message : undefined;
}

/** Says how the last final step has ended, as long as nothing has changed since. */
function ending(message: BuilderStatusMessage | undefined, saying: Saying, after = ''): Saying {
  if (!message) return saying;
  const [tag, tone] = saying;
  return message.kind === 'error' ? ['没有完成', 'error', message.text + after] : [tag, tone, message.text];
}

/** What is left to do once the product record was asked for. The draft can't change any more. */
const BEGUN: Partial<Record<Draft['state'], Saying>> = {
  syncing: ['创建未完成', 'warning', CREATION_UNFINISHED],
  created: ['已创建', 'success', '已保存为待上架任务，还没有加入上架列表。确认发布后授权并开始上架。'],
  ready: ['待上架', 'neutral', '已加入上架列表，尚未执行发布。确认发布后转到上架任务并开始。'],
};

/** A final step was sent, maybe before the page was opened, and its answer hasn't come yet. */
export function awaitedStep({ job, draft, busy, message }: Sent): Saying | null {
  const { in_work, commit_started, authorize_started } = job;
  const isOther = busy && !finalMessage({ draft, message });
  if (!in_work || !commit_started || isOther || draft.state === 'ready') return null;
  const patience = '最长要等 15 分钟。可以先去其他页面，不会重复创建。';
  if (draft.state !== 'created') return ['创建中', 'info', `正在等飞书创建商品记录，${patience}`];
  if (authorize_started) return ['授权中', 'info', `正在等商品授权上架，${patience}`];
  return ['已创建', 'info', `商品记录已创建，还在等最后的答复，${patience}`];
}

/** How far the stores are, in the same words as on the other pages. */
function publicationOf({ job, draft }: Sent): Saying {
  const { runtime = [] } = job;
  const stores = job.task_keys?.length || targetStores(draft.form).length;
  const published = draft.publication?.published_in.length ?? runtime.filter(isTaken).length;
  if (isPublished(draft) || published === stores)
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

function doubt(draft: Draft): Saying {
  const place = `请先在飞书商品表里查找 ${productCode(draft)}，再决定是否继续。`;
  return ['待核对', 'warning', `上次创建没有收到结果，商品记录可能已经存在。${place}`];
}

function sayingOf(
  { job, draft, steps, check, checkCurrent, checkFailure }: Situation,
  isComplete: boolean,
): Saying {
  const open = steps.filter(step => !isDone(step));
  if (open.length === 1 && open[0]?.key === 'images')
    return ['等图片', 'warning', '图片待完成，任务尚不可发布；可以先保存为待上架任务。'];
  const next = open.find(({ state }) => state === 'open') ?? open[0];
  if (!isComplete) return ['待补齐', 'warning', `还不能发布，现在要处理：${next?.name}`];
  if (checkFailure) return ['待检查', 'warning', checkFailure];
  if (!checkCurrent || !check || job.revision !== draft.revision)
    return ['检查中', 'info', '正在按所选店铺审核资料…'];
  if (check.errors.length > 0) return ['待补齐', 'warning', `资料审核发现 ${check.errors.length} 处需要处理`];
  if (check.requires_confirmation || check.warnings.length > 0)
    return ['待确认', 'warning', '资料审核发现预警，创建前将一次性确认'];
  return ['可以发布', 'success', '所选店铺资料审核通过，可保存为待上架任务或确认发布。'];
}
