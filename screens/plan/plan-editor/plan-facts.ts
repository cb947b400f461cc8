import type { BlockingItem, ReadinessPreview } from '../../../contract/plan-readiness.ts';
import type { ExecutionPolicy, ProductPlan, ProductPlanRecord } from '../../../contract/product-plan.ts';
import type { RuleHit } from '../../../contract/rule-hits.ts';
import { same } from '../../kit/record-parts.ts';
import type { PlannedJob, ProductState } from '../open-product/index.ts';
import { shownPlan } from './shown-plan.ts';

const DEFAULT_POLICY: ExecutionPolicy = {
  ai_image_generation: true,
  image_types: ['main', 'detail', 'sku'],
  auto_task_generation: true,
  publish_mode: 'manual_review',
  retry_policy: { max_attempts: 2 },
  inventory_policy: { mode: 'frozen' },
  exception_policy: { mode: 'pause_for_review' },
};

/** What the plan editor shows of a product, and what its buttons rest on. */
export interface PlanFacts {
  record: ProductPlanRecord;
  /** The plan that the seller looks at. Undefined when there is none, or when it follows the reference otherwise. */
  plan?: ProductPlan;
  /** There is a plan, but it was made for another way to follow the reference product. */
  isOtherStrategy: boolean;
  isAdopted: boolean;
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
  isTitleChanged: boolean;
}

type Shown = Pick<ProductState, 'unsaved'> & { job: PlannedJob };

/** `hasChannel` says whether images can be made here. */
export function planFacts({ job, unsaved }: Shown, hasChannel: boolean): PlanFacts {
  const { preparation, revision } = job;
  const record = preparation.operation_plan ?? {};
  const { plan, isAdopted } = shownPlan(job);

  const saved = (isAdopted ? record.adopted : record.proposed)?.execution_policy ?? undefined;
  const usual = { ...DEFAULT_POLICY, ai_image_generation: hasChannel };
  const policy = (!isAdopted && unsaved.execution_policy) || saved || usual;
  const isPolicyChanged = !isAdopted && !same(policy, saved);

  const last = record.readiness_preview;
  const isCurrent =
    last?.builder_revision === revision &&
    last.preparation_revision === preparation.revision &&
    last.plan_revision === record.revision &&
    !isPolicyChanged;
  const preview = last && isCurrent ? last : undefined;

  const hits = plan ? (record.rule_hits ?? []) : [];
  const { rule_hits: ticked } = unsaved;
  const confirmedHits = ticked?.plan_revision === record.revision ? (ticked?.ids ?? []) : [];
  const savedTitle = plan?.title ?? '';
  const title = unsaved.final_title ?? savedTitle;
  return {
    record,
    plan,
    isOtherStrategy: record.proposed !== undefined && !plan,
    isAdopted,
    policy,
    isPolicyChanged,
    preview,
    blocking: (preview?.blocking_items ?? knownItems(job)).filter(item => !isSettled(item, policy)),
    hits,
    confirmedHits,
    openHits: hits.filter(({ id }) => !confirmedHits.includes(id)),
    title,
    isTitleChanged: title !== savedTitle,
  };
}

/** Somebody else makes the images: they claim the order for them, and deliver. */
export function isOrderedElsewhere({ ai_image_generation }: ExecutionPolicy): boolean {
  return ai_image_generation === undefined;
}

function isSettled({ code }: BlockingItem, policy: ExecutionPolicy): boolean {
  return code === 'readiness_pending' || (code === 'image_policy_invalid' && isOrderedElsewhere(policy));
}

function knownItems({ preparation }: PlannedJob): BlockingItem[] {
  return preparation.execution_ready_plan?.readiness.blocking_items ?? [];
}
