import type { RuleHit } from '../../../contract/products/forbidden-words.ts';
import {
  type ExecutionPolicy,
  keepsImages,
  type ProductPlan,
  type ProductPlanRecord,
} from '../../../contract/products/plan.ts';
import type { BlockingItem, ReadinessPreview } from '../../../contract/products/plan-readiness.ts';
import { sellerText } from '../../../contract/seller-texts/index.ts';
import { imageSource } from '../image-source.ts';
import type { PlannedJob, ProductState } from '../open-product/index.ts';
import { DEFAULT_POLICY } from './publishing-defaults.ts';

/** The plan that the seller looks at. */
export interface ShownPlan {
  /** Undefined when there is none, or when it was made for another way to follow the reference product. */
  plan?: ProductPlan;
  /** The listing follows it. Only another plan can change that. */
  isAdopted: boolean;
  isUnderReview: boolean;
}

/** What the plan editor shows of a product, and what its buttons rest on. */
export interface PlanFacts extends ShownPlan {
  record: ProductPlanRecord;
  /** There is a plan, but it was made for another way to follow the reference product. */
  isOtherStrategy: boolean;
  /** As the seller has edited it. */
  policy: ExecutionPolicy;
  isPolicyChanged: boolean;
  /** The last check of the plan, as long as nothing has changed since. */
  preview?: ReadinessPreview;
  /** What stands in the way. Without a check that holds, it is what each read finds. */
  blocking: BlockingItem[];
  hits: RuleHit[];
  confirmedHits: string[];
  /** The words that the seller still has to confirm. */
  openHits: RuleHit[];
  /** As the seller has typed it. */
  title: string;
}

export function shownPlan({ preparation }: Pick<PlannedJob, 'preparation'>): ShownPlan {
  const { operation_plan: record = {}, product_reference, reference_strategy = 'optimized' } = preparation;
  const isAdopted = record.state === '已采用方案';
  const isWanted = !product_reference || (record.reference_strategy ?? 'optimized') === reference_strategy;
  if (!record.proposed || !isWanted) return { isAdopted, isUnderReview: false };
  // Once it is adopted, only its texts are among the proposals.
  const plan = isAdopted ? { ...record.proposed, ...record.adopted } : record.proposed;
  return { plan, isAdopted, isUnderReview: record.state === '待审核方案' };
}

export function planFacts({ job, unsaved }: Pick<ProductState, 'unsaved'> & { job: PlannedJob }): PlanFacts {
  const { preparation, revision } = job;
  const record = preparation.operation_plan ?? {};
  const shown = shownPlan(job);
  const { plan, isAdopted } = shown;

  const edited = isAdopted ? undefined : unsaved.execution_policy;
  const isPolicyChanged = edited !== undefined;

  const last = record.readiness_preview;
  const isCurrent =
    last?.builder_revision === revision &&
    last.preparation_revision === preparation.revision &&
    last.plan_revision === record.revision &&
    !isPolicyChanged;
  const preview = last && isCurrent ? last : undefined;

  // Nobody reads what stands on images that aren't made.
  const isRead = ({ field }: RuleHit) => field !== 'images' || imageSource(job) === 'made';
  const hits = plan ? (record.rule_hits ?? []).filter(isRead) : [];
  const { rule_hits: ticked } = unsaved;
  const confirmedHits = ticked?.plan_revision === record.revision ? (ticked?.ids ?? []) : [];
  return {
    ...shown,
    record,
    isOtherStrategy: record.proposed !== undefined && !plan,
    policy: edited ?? savedPolicy(record) ?? DEFAULT_POLICY,
    isPolicyChanged,
    preview,
    blocking: (preview?.blocking_items ?? knownItems(job)).map(item => ({
      ...item,
      reason: sellerText(item.reason),
      user_action: sellerText(item.user_action),
    })),
    hits,
    confirmedHits,
    openHits: hits.filter(({ id }) => !confirmedHits.includes(id)),
    title: (isAdopted ? undefined : unsaved.final_title) ?? plan?.title ?? '',
  };
}

/** Whether the product has changed since, so that no images can be made and nothing is listed before another adoption. */
export function isAdoptionOutdated({ adopted, image_anchor_reclassification }: ProductPlanRecord): boolean {
  const isOutdated = !keepsImages(adopted) && adopted?.images?.some(({ needs_refresh }) => needs_refresh);
  return image_anchor_reclassification === true || isOutdated === true;
}

export function savedPolicy({ state, adopted, proposed }: ProductPlanRecord): ExecutionPolicy | undefined {
  return (state === '已采用方案' ? adopted : proposed)?.execution_policy ?? undefined;
}

/** That the plan wasn't checked yet is no fault of it. */
function knownItems({ preparation }: PlannedJob): BlockingItem[] {
  const { blocking_items = [] } = preparation.execution_ready_plan?.readiness ?? {};
  return blocking_items.filter(({ code }) => code !== 'readiness_pending');
}
