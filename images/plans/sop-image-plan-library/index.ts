import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { ImagePlanConfig, NamedImagePlan } from '../../../contract/images/saved-plans.ts';
import type { ProductPlanRecord } from '../../../contract/products/plan.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { Refusal } from '../../../platform/refusal.ts';
import { only } from '../fields.ts';
import type { PlannedProduct } from '../planned-product.ts';
import { type DraftRequest, isFinished, operate, type Planning } from '../sop-image-workbench/index.ts';
import { changeProduction, freeze, frozenDraft, noteProduction, producedPlan } from './ordered-versions.ts';
import { rebuild } from './rebuild.ts';
import { compactDraft } from './stored-version.ts';
import { nextName, operationId, planDescription, planName, systemVersion } from './version-names.ts';
import { activate, activePlan, addPlan, contentOf } from './versions.ts';

/**
 * The versions of a product's image plan that the seller has saved. One of them is active: the draft that the seller works
 * on belongs to it. All functions change the product's record, so callers hand in a copy and store it when all went well.
 */

export { rebuild } from './rebuild.ts';
export { compactDraft } from './stored-version.ts';
export { identityKeys } from './versions.ts';

export interface Saved {
  /** The active version. */
  plan: NamedImagePlan;
  changed: boolean;
  image_draft: ImageDraft;
}

/** What a client wants a new version to be. It comes from outside, so every text is checked. */
export interface NewPlanRequest {
  plan_name?: unknown;
  description?: unknown;
  operation_id?: unknown;
  image_system_version?: unknown;
}

const LISTED = [
  'image_plan_id',
  'product_id',
  'plan_name',
  'description',
  'plan_status',
  'created_at',
  'updated_at',
  'origin_plan_id',
  'origin_product_id',
  'clone_mode',
  'template_capable',
  'current_revision',
  'readonly',
  'prompt_digest',
] as const satisfies (keyof NamedImagePlan)[];

/** The versions as clients see them. */
export function list({ image_plans = [] }: PreparationRecord) {
  return image_plans.map(plan => only(plan, LISTED));
}

/** The version that a request has made before. */
export function lookupOperation(
  { image_plans = [] }: PreparationRecord,
  operation_id: unknown,
): NamedImagePlan | undefined {
  return operation_id ? image_plans.find(plan => plan.operation_id === operation_id) : undefined;
}

/**
 * Saves the draft in the active version. A version that images were ordered from never changes: what the seller has gone on
 * from there becomes a version of its own.
 */
export function saveCurrent(product: PlannedProduct, draft: ImageDraft | null | undefined): Saved {
  if (!draft) throw new Refusal('请先创建图片规划', { code: 'image_plan_missing' });
  const { preparation } = product;
  const active = activePlan(preparation);
  const isOrdered = isFinished(draft);
  const isNext = active?.readonly && !(isOrdered && draft.version_id === frozenDraft(active)?.version_id);
  const isNew = !active || isNext;
  // Images may have been ordered since the last save.
  if (isNext && !isOrdered) noteProduction(preparation);
  const plan = isNew
    ? addPlan(product, draft, {
        plan_name: nextName(preparation, active),
        clone_mode: 'current',
        from: active,
        production_plan_id: active?.image_plan_id,
      })
    : active;
  if (isOrdered) {
    const { production_link } = plan;
    activate(product, plan, freeze(plan, draft));
    noteProduction(preparation);
    return saved(product, plan, production_link !== plan.production_link);
  }
  const content = contentOf(draft);
  const changed = isNew || digestOf(content) !== digestOf(plan);
  if (changed && !isNew) {
    Object.assign(plan, content);
    plan.current_revision += 1;
    plan.updated_at = new Date().toISOString();
  }
  activate(product, plan, draft);
  return saved(product, plan, changed);
}

/** Saves the draft as a new version. The images stay as they are, unless another kind of images is asked for. */
export function saveAs(
  product: PlannedProduct,
  draft: ImageDraft | null | undefined,
  request: NewPlanRequest,
  planning: Planning,
): Saved {
  if (!draft) throw new Refusal('请先创建图片规划', { code: 'image_plan_missing' });
  const { preparation } = product;
  const plan_name = planName(request.plan_name);
  const description = planDescription(request.description);
  const operation_id = operationId(request.operation_id);
  const image_system_version = systemVersion(request.image_system_version) ?? draft.image_system_version;
  const config: ImagePlanConfig = { ...compactDraft(draft), image_system_version };
  const operation_digest = canonicalDigest({ plan_name, description, config });
  const earlier = lookupOperation(preparation, operation_id);
  if (earlier) {
    if (earlier.operation_digest !== operation_digest)
      throw new Refusal('本次另存内容已变化，请保留编辑并重新打开另存对话框', {
        code: 'image_plan_operation_changed',
      });
    return switchTo(product, earlier.image_plan_id);
  }

  const { plan: from } = saveCurrent(product, draft);
  let copy = isFinished(draft) ? planned(product, { operation: 'create' }, planning) : draft;
  if (image_system_version !== copy.image_system_version)
    copy = planned(withDraft(product, copy), { operation: 'generate', image_system_version }, planning);
  const plan = addPlan(product, copy, {
    plan_name,
    description,
    operation_id,
    operation_digest,
    from,
    clone_mode: 'save_as',
  });
  return change(product, plan, copy);
}

/** Makes another version the active one. Unless it is frozen, its images are planned again for the product as it is now. */
export function switchTo(product: PlannedProduct, image_plan_id: unknown): Saved {
  const { preparation } = product;
  const target = preparation.image_plans?.find(plan => plan.image_plan_id === image_plan_id);
  if (!target) throw new Refusal('所选图片规划已经删除，请重新选择', { code: 'image_plan_not_found' });
  const draft = preparation.operation_plan?.image_draft;
  if (draft) saveCurrent(product, draft);
  if (target === activePlan(preparation)) return saved(product, target, false);
  const next = frozenDraft(target) ?? rebuild(product, target.config);
  return { ...change(product, target, next), changed: false };
}

/** Starts a plan like the one of another product: the same kind and number of images, planned from this product. */
export function createFrom(
  product: PlannedProduct,
  template: NamedImagePlan,
  request: NewPlanRequest,
  planning: Planning,
): Saved {
  const { preparation } = product;
  if (!template.image_plan_id || template.template_capable !== true)
    throw new Refusal('这个图片规划不能沿用，请选择另一个', { code: 'image_plan_template_invalid' });
  const earlier = lookupOperation(preparation, request.operation_id);
  if (earlier) {
    if (earlier.origin_plan_id !== template.image_plan_id)
      throw new Refusal('本次请求已用于另一个图片规划，请重新选择后再试', {
        code: 'image_plan_operation_changed',
      });
    return saved(product, earlier, false);
  }
  const { count_contract, image_system_version: version } = template.config;
  const plan_name = planName(request.plan_name ?? template.plan_name);
  const description = planDescription(request.description);
  const image_system_version = systemVersion(request.image_system_version) ?? version;

  const before = preparation.operation_plan?.image_draft;
  if (before) saveCurrent(product, before);
  const draft = planNew(product, { image_system_version, count_contract }, planning);
  const plan = addPlan(product, draft, {
    plan_name,
    description,
    from: template,
    clone_mode: 'create_from_existing_plan',
    operation_id: typeof request.operation_id === 'string' ? request.operation_id : null,
  });
  return change(product, plan, draft);
}

/** Images that templates draw wait for a main photo. The seller can have them planned when there is one. */
function planNew(
  product: PlannedProduct,
  settings: Pick<DraftRequest, 'image_system_version' | 'count_contract'>,
  planning: Planning,
): ImageDraft {
  const draft = planned(withDraft(product), { operation: 'create', ...settings }, planning);
  const isReady = settings.image_system_version || !draft.material_selection.primary_asset_id;
  return isReady ? draft : planned(withDraft(product, draft), { operation: 'generate' }, planning);
}

function planned(product: PlannedProduct, request: DraftRequest, planning: Planning): ImageDraft {
  return operate(product, request, planning).draft as ImageDraft;
}

function withDraft(product: PlannedProduct, image_draft?: ImageDraft): PlannedProduct {
  const { preparation } = product;
  const operation_plan: ProductPlanRecord = { ...preparation.operation_plan, image_draft };
  return { ...product, preparation: { ...preparation, operation_plan } };
}

/** Leaves the active version for another one. What was made stays, unless something else was made from that one. */
function change(product: PlannedProduct, plan: NamedImagePlan, draft: ImageDraft): Saved {
  const { preparation } = product;
  noteProduction(preparation);
  const produced = producedPlan(preparation, activePlan(preparation));
  if (plan.readonly) changeProduction(preparation, produced, plan);
  else plan.production_plan_id = produced?.image_plan_id;
  activate(product, plan, draft);
  return saved(product, plan, true);
}

function saved({ preparation }: PlannedProduct, plan: NamedImagePlan, changed: boolean): Saved {
  return { plan, changed, image_draft: preparation.operation_plan?.image_draft as ImageDraft };
}

function digestOf({
  config_digest,
  source_refs,
  prompt_digest,
}: Pick<NamedImagePlan, 'config_digest' | 'source_refs' | 'prompt_digest'>): string {
  return canonicalDigest([config_digest, source_refs, prompt_digest.digest]);
}
