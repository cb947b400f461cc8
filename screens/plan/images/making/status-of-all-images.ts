/*
 * Computes from a plan what the page shows of its images, without changing the plan or keeping
 * anything between calls. Each slot is put into one bucket, and the same choice feeds the counts
 * of the set and of its groups, so these agree. Blockers and failures take a path of their own and
 * are merged into a list without repeats. An accepted plan overrides both: its images count as
 * completed and nothing is pending.
 */
import type {
  ConnectorPlanView,
  ConnectorSlotView,
  FailureReason,
  ImagePlanState,
  ImageSlotState,
  PlanIssue,
} from '../../../../contract/images/making.ts';
import { sellerText } from '../../../../contract/seller-texts/index.ts';
import type { Tone } from '../../../kit/state-colors.tsx';

/** What the page shows of images in production, computed from their plan. */
export interface ImagePlanView {
  /** How far the whole set is. */
  state: { text: string; kind: Tone };
  /** How many images are where. Together they are all. */
  counts: Record<Bucket, number>;
  /** By what the images are for. Empty ones are left out. */
  groups: ImageGroup[];
  /** What the seller has to settle, each thing once. */
  pending: PendingItem[];
}

export type Bucket = 'planned' | 'processing' | 'ready' | 'needs_review' | 'unknown' | 'completed';

export interface ImageGroup {
  name: string;
  total: number;
  counts: Record<Bucket, number>;
  /** How many of them are photos of the seller's, taken as they are. */
  passthrough: number;
  /** How often images were made again. */
  retries: number;
}

/**
 * `slot_id` is that of the first issue found, even if the same missing photo stops further images.
 */
export interface PendingItem extends Pick<FailureReason, 'slot_id' | 'code' | 'reason'> {
  sku_id?: string;
  /** What the seller can do. */
  action: string;
}

const PLAN_STATES: Record<ImagePlanState, ImagePlanView['state']> = {
  planned: { text: '待开始', kind: 'neutral' },
  working: { text: '正在执行', kind: 'info' },
  paused: { text: '已暂停', kind: 'warning' },
  uncertain: { text: '生成结果待核对', kind: 'warning' },
  needs_review: { text: '待补齐', kind: 'warning' },
  manual_review: { text: '一致性质检未通过，待人工处理', kind: 'warning' },
  ready: { text: '待验收', kind: 'warning' },
  accepted: { text: '历史已验收（只读）', kind: 'success' },
};

/**
 * Applies only after the exceptions in `bucketIn`. So 'submitting' means 'processing' just while
 * the plan is working; in a paused plan the image is 'unknown'.
 */
const BUCKETS: Record<ImageSlotState, Bucket> = {
  queued: 'planned',
  submitting: 'processing',
  submitted: 'processing',
  received: 'processing',
  paused: 'processing',
  downloaded: 'ready',
  completed: 'completed',
  rejected: 'needs_review',
  needs_review: 'needs_review',
  expired: 'needs_review',
  qa_unknown: 'unknown',
};

/**
 * The first match wins, so the order decides both the group and its place on the page. The last
 * entry takes whatever is left and has to stay last, or the groups after it would be empty.
 */
const GROUPS: [name: string, has: (slot: ConnectorSlotView) => boolean][] = [
  ['标准主图', ({ image_type }) => image_type === 'standard_hero'],
  ['营销主图', ({ image_type }) => image_type === 'marketing_hero'],
  ['详情图', ({ kind, image_type }) => kind === 'detail' || image_type === 'typed_detail'],
  ['SKU图', ({ kind }) => kind === 'sku'],
  ['其他主图', () => true],
];

/**
 * Looked up by the code of an issue. A code that isn't listed, such as 'quality_rejected', gets
 * the usual action.
 */
const ACTIONS: Record<string, string> = {
  sku_anchor_missing: '为这个SKU选一张照片',
  sku_reference_missing: '为这个SKU选一张照片',
  sku_needs_input: '为这个SKU选一张照片',
  v2_needs_input: '补齐这张图片缺少的资料',
  provider_rejected: '核对图片渠道，再继续做图',
  provider_submission_unknown: '到图片服务的控制台核对这次请求，不会自动重发',
  provider_result_unknown: '到图片服务的控制台核对这次请求，不会自动重发',
  quality_result_unknown: '核对这次检查，不会自动重新检查',
  execution_result_unknown: '核对原执行尝试及供应商状态，禁止盲目重试',
  execution_paused: '核对已保存的计划状态后继续原计划',
  manual_review_required: '核对图片、商品事实与规划要求并确认新版本',
};
const USUAL_ACTION = '核对图片规划';

export function deriveImagePlanView(plan: ConnectorPlanView): ImagePlanView {
  const { slots, state } = plan;
  // An issue may concern no single image. It then adds undefined to the set, which doesn't match a
  // slot whose ids are both set.
  const blocked = new Set(plan.readiness_blockers.map(({ slot_id }) => slot_id));
  const bucketOf = (slot: ConnectorSlotView) => bucketIn(plan, slot, blocked);
  return {
    state: PLAN_STATES[state],
    counts: countBuckets(slots.map(bucketOf)),
    groups: GROUPS.map(([name], index) => {
      // Comparing the first matching index keeps an image out of later groups. A SKU image of type
      // 'marketing_hero' matches entries 1, 3 and 4, but belongs to 1 alone, so the totals of the
      // groups add up to the number of slots.
      const own = slots.filter(slot => GROUPS.findIndex(([, has]) => has(slot)) === index);
      return {
        name,
        total: own.length,
        counts: countBuckets(own.map(bucketOf)),
        passthrough: own.filter(({ production }) => production.method === 'source_passthrough').length,
        retries: own.reduce((sum, { quality_retries }) => sum + quality_retries, 0),
      };
    }).filter(({ total }) => total > 0),
    pending: pendingItems(plan),
  };
}

/**
 * The order of the checks matters: acceptance beats everything, then comes a lost submission, then
 * the image that is there, and blockers last.
 */
function bucketIn(
  { state: planState }: ConnectorPlanView,
  slot: ConnectorSlotView,
  blocked: Set<string | undefined>,
): Bucket {
  const { id, plan_image_id, state, asset, review } = slot;
  if (planState === 'accepted') return 'completed';
  // Nobody works on it any more, and nobody has said what has become of it.
  if (state === 'submitting' && planState !== 'working') return 'unknown';
  // An image that is there is no longer held up by blockers. A failed review changes the bucket
  // only for 'downloaded', which would otherwise count as 'ready'.
  if (asset) return state === 'downloaded' && review?.passed === false ? 'needs_review' : BUCKETS[state];
  // A blocker may name the slot or the planned image behind it, so both ids are looked up.
  return blocked.has(id) || blocked.has(plan_image_id) ? 'needs_review' : BUCKETS[state];
}

function countBuckets(buckets: Bucket[]): Record<Bucket, number> {
  // A new record each time, with every bucket at 0, so the page can read a bucket that no image is
  // in.
  const counts = { planned: 0, processing: 0, ready: 0, needs_review: 0, unknown: 0, completed: 0 };
  for (const bucket of buckets) counts[bucket] += 1;
  return counts;
}

/** A missing photo of a SKU can stop several images. */
function pendingItems({ state, readiness_blockers, failure_reasons }: ConnectorPlanView): PendingItem[] {
  if (state === 'accepted') return [];
  const found = new Map<string, PendingItem>();
  // Blockers come first, so their wording and slot are kept when a failure repeats one of them.
  // The map keeps this order for the list.
  for (const issue of [...readiness_blockers, ...failure_reasons]) {
    const { code, sku_id, slot_id = '', reason }: PlanIssue = issue;
    // With a SKU, the text and the image are left out of the key: one photo solves the issue for
    // all its images. Without one, the reason counts too, so an image can have several entries
    // under one code. JSON keeps the parts apart whatever characters they hold.
    const key = JSON.stringify(sku_id ? [code, sku_id] : [code, slot_id, reason]);
    const action = ACTIONS[code] ?? USUAL_ACTION;
    if (!found.has(key))
      found.set(key, {
        code,
        slot_id,
        action,
        ...(sku_id && { sku_id }),
        reason: sellerText(reason),
      });
  }
  return [...found.values()];
}
