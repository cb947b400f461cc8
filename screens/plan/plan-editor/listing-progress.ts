/*
 * Turns what is recorded about a product and its adopted plan into the steps shown to the seller:
 * images, product record and, if the plan creates them itself, publish tasks. Once a handoff
 * exists, its status picks the step from a table. Before that, the record step comes from the
 * preparation's status, and the tasks are simply waiting. Nothing here calls the backend or
 * changes the product.
 */
import type { PageKey } from '../../../contract/pages.ts';
import {
  type BuilderHandoff,
  keepsImages,
  type ProductPlanRecord,
  type TaskHandoff,
} from '../../../contract/products/plan.ts';
import type { ReadinessIssue } from '../../../contract/products/preparation.ts';
import { groupedErrorText } from '../../kit/error-text.ts';
import type { Tone } from '../../kit/state-colors.tsx';
import { imageProgress } from '../image-progress.ts';
import type { PlannedJob } from '../open-product/index.ts';

/** A step on the way from an adopted plan to its publish tasks. */
interface NamedStep {
  name: string;
  state: string;
  kind: Tone;
  text: string;
  /** Where the seller settles it. */
  way?: { label: string; page: PageKey };
}

/**
 * The name is left out because `listingProgress` adds it, so the same step can serve under several
 * names.
 */
type Step = Omit<NamedStep, 'name'>;

/** What the seller does when nobody knows whether a step was done. */
const LOOK_FIRST = '请到商品填写页，打开底部的总览，在“高级/恢复操作”里核对。';

/**
 * `as const` keeps the page as a literal type, which `PageKey` needs.
 */
const LOOK = { label: '去核对', page: 'builder' } as const;
const MEND = { label: '去修改', page: 'builder' } as const;
const WAITING: Step = { state: '未开始', kind: 'neutral', text: '' };

/**
 * Typed over every status, so a new one without an entry here doesn't compile.
 */
const RECORD: Record<BuilderHandoff['status'], (handoff: BuilderHandoff) => Step> = {
  snapshot_drift: ({ reason }) => ({
    state: '待核对',
    kind: 'warning',
    text: groupedErrorText(reason),
    way: MEND,
  }),
  check_blocked: ({ errors }) => ({
    state: '需要处理',
    kind: 'warning',
    text: groupedErrorText(errors),
    way: MEND,
  }),
  manual_confirmation_required: ({ warnings }) => ({
    state: '待确认',
    kind: 'warning',
    text: groupedErrorText(warnings),
    way: { label: '去确认', page: 'builder' },
  }),
  // Whether requested or uncertain, the record may already exist. The seller is therefore sent to
  // check before anything is repeated.
  commit_requested: () => uncertain('商品记录可能已经创建。'),
  commit_uncertain: () => uncertain('商品记录可能已经创建。'),
  committed: () => ({ state: '已创建', kind: 'success', text: '' }),
};

const TASKS: Record<TaskHandoff['status'], (handoff: TaskHandoff) => Step> = {
  authorize_requested: () => uncertain('商品可能已经加入上架列表。'),
  // Unlike the uncertain cases, it is known here that nothing was added, hence an error with its
  // reason.
  authorize_failed: ({ reason }) => ({
    state: '失败',
    kind: 'error',
    text: `没有加入上架列表：${groupedErrorText(reason)}`,
    way: LOOK,
  }),
  authorize_uncertain: () => uncertain('商品可能已经加入上架列表。'),
  sync_requested: () => ({ state: '处理中', kind: 'info', text: '正在生成上架任务' }),
  sync_blocked: ({ reason }) => ({
    state: '待核对',
    kind: 'warning',
    text: groupedErrorText(reason),
    way: LOOK,
  }),
  // With '2027-01-05' and three keys, the text is '2027-01-05 · 3 条任务'. Missing keys count as 0.
  synced: ({ publish_date = '', task_keys = [] }) => ({
    state: '已生成',
    kind: 'success',
    text: `${publish_date} · ${task_keys.length} 条任务`,
    way: { label: '去上架', page: 'tasks' },
  }),
};

/** How far the listing of an adopted plan is. */
export function listingProgress(job: PlannedJob): NamedStep[] {
  const { operation_plan: plan = {} } = job.preparation;
  const { builder_handoff: record, task_handoff: tasks } = plan;
  // A missing plan or policy counts as no, and the list then has two steps instead of three.
  const creates = plan.adopted?.execution_policy?.auto_task_generation === true;
  return [
    { name: '商品图片', ...imagesStep(job, plan) },
    { name: '商品记录', ...(record ? RECORD[record.status](record) : checkStep(job, plan)) },
    ...(creates ? [{ name: '上架任务', ...(tasks ? TASKS[tasks.status](tasks) : WAITING) }] : []),
  ];
}

/** Before there is a record, the listing is checked as soon as it is complete. */
function checkStep({ preparation: { status } }: PlannedJob, { error }: ProductPlanRecord): Step {
  if (status === '预检需处理')
    return { state: '需要处理', kind: 'warning', text: groupedErrorText(error), way: MEND };
  if (status === '预检未完成')
    return { state: '待检查', kind: 'warning', text: '预检没有完成，继续上架时会再检查' };
  return WAITING;
}

function imagesStep(job: PlannedJob, { adopted }: ProductPlanRecord): Step {
  const { image_layers: layers, issues = [] } = job.preparation;
  // Comes first: accepted images are done, whatever their source.
  if (layers?.output.state === 'accepted')
    return { state: '已完成', kind: 'success', text: `${layers.output.count} 张图片` };
  if (keepsImages(adopted)) {
    const missing = missingImages(issues);
    const text = missing ? `还缺${missing}，请在商品填写页添加` : '请在商品填写页核对图片';
    return { state: '待补齐', kind: 'warning', text, way: { label: '添加图片', page: 'builder' } };
  }
  const progress = imageProgress(job);
  if (!progress) return WAITING;
  // `advice` means that the seller still has something to do, so it changes the button's label as
  // well as the text.
  const { tag, tone, text, advice } = progress;
  return {
    way: { label: advice ? '去做图' : '查看图片', page: 'plan-images' },
    state: tag,
    kind: tone,
    text: advice ? `${text}。${advice}` : text,
  };
}

/** The images that the listing doesn't have yet, such as "主图、2 个SKU的图片". Empty when it has them all. */
export function missingImages(issues: ReadinessIssue[] = []): string {
  const fields = issues.map(({ field }) => field);
  // Issues at 'skus.0.image' and 'skus.2.image' give 2, while 'skus.0.price' isn't counted.
  const skus = fields.filter(field => /^skus\.\d+\.image$/.test(field)).length;
  const missing = [
    fields.includes('main') && '主图',
    fields.includes('detail') && '详情图',
    skus > 0 && `${skus} 个SKU的图片`,
  ];
  // Drops the entries that are false. If none is left, the result is an empty string, which
  // `imagesStep` takes as nothing missing.
  return missing.filter(Boolean).join('、');
}

/**
 * The two texts are joined without a separator, so `doubt` has to end with its own full stop.
 */
function uncertain(doubt: string): Step {
  return { state: '待核对', kind: 'warning', text: doubt + LOOK_FIRST, way: LOOK };
}
