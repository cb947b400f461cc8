import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { NamedImagePlan } from '../../../contract/images/saved-plans.ts';
import type { ProductPlanRecord } from '../../../contract/products/plan.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { pack, unpack } from '../../../platform/packed.ts';
import { Refusal } from '../../../platform/refusal.ts';
import { only } from '../fields.ts';
import { activePlan } from './versions.ts';

/** A version that images were ordered from stays as it was then, together with what was made from it. */

/** The fields of the product's plan that say what was made from its images. */
const HISTORY = [
  'adopted',
  'adopted_version',
  'execution_ready_plan',
  'state',
  'image_request_id',
  'execution_status',
  'error',
  'builder_handoff',
  'task_handoff',
] as const satisfies (keyof ProductPlanRecord)[];

/** Closes a version for ever. Returns its images as they were ordered. */
export function freeze(plan: NamedImagePlan, draft: ImageDraft): ImageDraft {
  const frozen = frozenDraft(plan);
  if (frozen) {
    if (contentDigest(frozen) !== contentDigest(draft))
      throw new Refusal('历史冻结规划不可修改，原成果已保留', { code: 'image_plan_readonly' });
    return frozen;
  }
  plan.readonly = true;
  plan.plan_status = 'archived';
  plan.production_plan_id = undefined;
  plan.readonly_snapshot = pack(draft);
  return draft;
}

/** The images as they were ordered from the version. Undefined when none were. */
export function frozenDraft(plan: NamedImagePlan | undefined): ImageDraft | undefined {
  return plan?.readonly_snapshot && unpack(plan.readonly_snapshot);
}

/**
 * The frozen version whose production the product's plan stands for while the seller works on the given one: that version
 * itself, or the one that the seller goes on from.
 */
export function producedPlan(
  { image_plans = [] }: PreparationRecord,
  plan: NamedImagePlan | undefined,
): NamedImagePlan | undefined {
  if (plan?.readonly) return plan;
  return image_plans.find(({ image_plan_id }) => image_plan_id === plan?.production_plan_id);
}

/** Notes on the frozen version what has been made from it so far. */
export function noteProduction(preparation: PreparationRecord): void {
  const plan = producedPlan(preparation, activePlan(preparation));
  if (!plan) return;
  const production = only(preparation.operation_plan ?? {}, HISTORY);
  plan.production_link = pack({ ...productionOf(plan), ...production });
}

/** Lets the product's plan stand for the production of another version. */
export function changeProduction(
  preparation: PreparationRecord,
  from: NamedImagePlan | undefined,
  to: NamedImagePlan,
): void {
  if (from === to) return;
  const kept = Object.entries(preparation.operation_plan ?? {}).filter(
    ([key]) => !(HISTORY as readonly string[]).includes(key),
  );
  preparation.operation_plan = {
    ...Object.fromEntries(kept),
    ...productionOf(to),
  };
}

function productionOf({ production_link }: NamedImagePlan): Partial<ProductPlanRecord> {
  return production_link ? unpack(production_link) : {};
}

function contentDigest(draft: ImageDraft): string {
  return canonicalDigest(only(draft, ['version_id', 'images', 'material_selection', 'style_references']));
}
