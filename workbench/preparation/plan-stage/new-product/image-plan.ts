/*
 * Reads from a request how a product's first image plan begins, and later sets that plan up.
 * readImageStart checks the choice and fetches the plan to copy, so a bad choice can be refused
 * apart from any change to the new product. startImagePlan records the choice, then either copies
 * that plan or creates one and begins its images. An existing image draft is left alone.
 */
import type { Payload } from '../../../../contract/commands/index.ts';
import type { ImageDraft } from '../../../../contract/images/plan-draft.ts';
import type { NamedImagePlan } from '../../../../contract/images/saved-plans.ts';
import { asText } from '../../../../contract/payload.ts';
import type { ImagePlanStart } from '../../../../contract/products/plan-start.ts';
import { createFrom, type NewPlanRequest } from '../../../../images/plans/sop-image-plan-library/index.ts';
import { operate } from '../../../../images/plans/sop-image-workbench/index.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { capture } from '../../../plan/p6-product-plan-dependencies.ts';
import { beginImages, planImages, plannedProduct } from '../../planned-images.ts';
import type { ProductDraft, ProductJob } from '../../record.ts';
import type { Services } from '../../work.ts';

/** How the first image plan of a product begins. */
export interface ImageStart {
  mode: ImagePlanStart;
  /** 2 asks for images that are designed. */
  image_system_version?: 2;
  /** The plan of another product that this one begins with. */
  origin?: { template: NamedImagePlan; origin_product_id: string; origin_plan_id: string };
}

const MODES: ImagePlanStart[] = ['blank', 'system_default', 'from_existing'];

/** Undefined when the request asks for no images. */
export function readImageStart({ jobs }: Services, body: Payload): ImageStart | undefined {
  const { image_plan_start } = body;
  if (image_plan_start === undefined) return undefined;
  const mode = MODES.find(known => known === image_plan_start);
  if (!mode) throw refuse('请重新选择图片规划从哪里开始', 400);
  // The key is left out unless the request says exactly 2, which lets copyPlan fall back on the
  // version of the copied plan.
  const designed: Partial<ImageStart> = body.image_system_version === 2 ? { image_system_version: 2 } : {};
  if (mode !== 'from_existing') return { mode, ...designed };

  const [origin_product_id, origin_plan_id] = [asText(body.origin_product_id), asText(body.origin_plan_id)];
  // The ids are checked for their form before the lookup: 64 lowercase hex digits for the product,
  // 1 to 120 word characters, dots or hyphens for the plan.
  if (!/^[0-9a-f]{64}$/.test(origin_product_id) || !/^[\w.-]{1,120}$/.test(origin_plan_id))
    throw refuse('请重新选择要沿用的图片规划', 400);
  const { image_plans = [] } = jobs.get(origin_product_id).preparation ?? {};
  const template = image_plans.find(({ image_plan_id }) => image_plan_id === origin_plan_id);
  // A plan that wasn't found gives undefined here and is refused like one that can't be reused.
  if (template?.template_capable !== true) throw refuse('所选图片规划不存在或不能作为复用起点');
  return { mode, ...designed, origin: { template, origin_product_id, origin_plan_id } };
}

/** Images that the seller has begun since the product was created stay as they are. */
export function startImagePlan(job: ProductJob, draft: ProductDraft, start: ImageStart): void {
  const { mode, origin, image_system_version } = start;
  const { preparation } = job;
  preparation.image_plan_start = mode;
  preparation.image_system_version = image_system_version;
  // The mode and version are recorded even when a draft exists; just the planning is skipped.
  if (preparation.operation_plan?.image_draft) return;
  if (origin) {
    copyPlan(job, draft, origin, image_system_version);
    return;
  }
  planImages(job, draft, { operation: 'create' });
  beginImages(job, draft);
}

function copyPlan(
  job: ProductJob,
  draft: ProductDraft,
  { template, ...origin }: Required<ImageStart>['origin'],
  image_system_version: unknown = template.config.image_system_version,
): void {
  const product = plannedProduct(job, draft);
  const isDesigned = image_system_version === 2;
  // The draft of a plain create is looked at for its main photo and for nothing else. Designed
  // images can't be copied without one, and refusing here comes before createFrom.
  if (isDesigned && !hasMainPhoto(operate(product, { operation: 'create' }, { capture }).draft))
    throw refuse('沿用这个图片规划要有主照片，请添加商品照片，并把一张设为主照片');
  // The operation id comes from the product's id, so a repeated try for the same product uses the
  // same one.
  const request: NewPlanRequest = { operation_id: `image-entry-${job.id}`, image_system_version };
  createFrom(product, template, request, { capture });
  // The template was taken out by the parameter list, so the two origin ids are recorded and not
  // the whole plan.
  job.preparation.image_plan_origin = origin;
}

function hasMainPhoto(images: ImageDraft | null | undefined): boolean {
  return Boolean(images?.material_selection.primary_asset_id);
}
