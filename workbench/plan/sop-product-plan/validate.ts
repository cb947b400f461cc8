import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import { type ContentBundle, isWaiting } from '../../../contract/images/planned-image.ts';
import { TITLE_LENGTH } from '../../../contract/limits.ts';
import { asList, isFilled, isRecord, isTooDeep } from '../../../contract/payload.ts';
import { confirmedFacts } from '../../../contract/products/confirmed-facts.ts';
import type { ProductPlan } from '../../../contract/products/plan.ts';
import { skuLabel } from '../../../contract/skus/shown-name.ts';
import { validateBundle } from '../../../images/design/sop-image-content-v2/index.ts';
import { imageData, type PlannedProduct } from '../../../images/plans/planned-product.ts';
import { checkPlan } from '../../../images/plans/sop-image-plan-capacity.ts';
import {
  isFinished,
  resolveDraftSources,
  validateDraft,
} from '../../../images/plans/sop-image-workbench/index.ts';
import { refuse } from '../../../platform/refusal.ts';
import { verifySkus } from '../current-skus.ts';
import { checkFields, checkImage, type ImageContext } from './images/fields-and-sizes.ts';
import { checkTypedImages, validateTypedDetailPlan } from './images/typed-details.ts';

/** What is checked less strictly. */
interface ValidationOptions {
  /** The listing's texts don't count yet. */
  image_only?: boolean;
  /** The images are those of this draft, on which the seller still works. */
  editable_image_draft?: ImageDraft | null;
}

/** The plan, when everything in it is well-formed and rests on the product's data. Fails with the first fault. */
export function validate(
  plan: ProductPlan,
  product: PlannedProduct,
  options: ValidationOptions = {},
): ProductPlan {
  try {
    check(plan, product, options);
  } catch (error) {
    // A model may have answered anything. What a check can't even read is malformed.
    if (error instanceof TypeError) throw Object.assign(malformed(), { cause: error });
    throw error;
  }
  return structuredClone(plan);
}

function check(
  plan: ProductPlan,
  product: PlannedProduct,
  { image_only = false, editable_image_draft: draft }: ValidationOptions,
): void {
  checkFormat(plan);
  if (!image_only) checkDirectionAndTitle(plan);
  checkPlan(plan);
  const isOpen = draft != null && isEditable(draft, product);
  if (isOpen) validateDraft(draft, product);

  const context = contextOf(plan, product, isOpen);
  checkAudiences(plan);
  checkSellingPoints(plan, context.known.fact_ids);
  checkImageList(plan, isOpen);
  for (const [index, image] of (plan.images ?? []).entries()) {
    checkFields(image, context, index + 1);
    // Designed images that wait aren't ordered. What the seller has typed there may be why.
    const isLeftOut = plan.image_system_version === 2 && isWaiting(image);
    if (!isOpen && !isLeftOut) checkImage(image, plan, context);
  }
  if (!isOpen) checkSkuImages(plan, context);
  if (!image_only) checkSkuTexts(plan, context);
  if (!isOpen) checkDetails(plan, context);
  if (!image_only) verifySkus(plan, product);
}

function checkFormat(plan: unknown): void {
  if (!isRecord(plan) || plan.schema_version !== 1 || isTooDeep(plan)) throw malformed();
}

function malformed() {
  return refuse('商品方案的内容不完整，请重新生成方案');
}

function checkDirectionAndTitle({ direction, title }: ProductPlan): void {
  if (!isFilled(direction) || typeof title !== 'string' || [...title].length !== TITLE_LENGTH)
    throw refuse(`经营方案需要制作方向和${TITLE_LENGTH}字标题`);
}

/** Only the draft that the seller works on can be left unfinished. */
function isEditable(draft: ImageDraft, { preparation }: PlannedProduct): boolean {
  const isStored = draft === preparation.operation_plan?.image_draft;
  return isStored && !isFinished(draft) && isFilled(draft.image_plan_id);
}

/** The images of a draft that was handed over are made from the photos as the draft uses them. */
function contextOf(plan: ProductPlan, product: PlannedProduct, isOpen: boolean): ImageContext {
  const { facts, skus, ...data } = imageData(product);
  const sources = (!isOpen && resolveDraftSources(plan, product.preparation)) || data.sources;
  const known = {
    sku_ids: new Set(skus.map(({ id }) => id)),
    reference_ids: new Set(sources.map(({ asset_id }) => asset_id)),
    fact_ids: new Set(confirmedFacts(facts).map(({ id }) => id)),
  };
  return { facts, skus, sources, known };
}

/** An audience is a guess, and must say so. */
function checkAudiences({ audiences }: ProductPlan): void {
  const isGuess = (audience: unknown) =>
    isRecord(audience) && typeof audience.description === 'string' && audience.status === 'hypothesis';
  if (!Array.isArray(audiences) || !audiences.every(isGuess))
    throw refuse('目标人群的内容不完整，或没有标明是推断，请重新生成目标人群');
}

/** Each selling point rests on confirmed facts, which are given by their ids. */
export function checkSellingPoints({ selling_points }: ProductPlan, known: ReadonlySet<unknown>): void {
  if (!Array.isArray(selling_points)) throw refuse('方案缺少核心卖点，请重新生成方案');
  for (const point of selling_points) {
    const { text, fact_ids } = isRecord(point) ? point : {};
    if (typeof text !== 'string') throw refuse('核心卖点的内容不完整，请重新生成核心卖点');
    const ids = asList(fact_ids);
    if (ids.length === 0 || !ids.every(id => known.has(id)))
      throw refuse(`卖点“${text}”没有已确认的商品事实作依据，请先确认事实，再重新生成卖点`);
  }
}

function checkImageList({ images }: ProductPlan, isOpen: boolean): void {
  if (!Array.isArray(images) || (images.length === 0 && !isOpen))
    throw refuse('方案里还没有图片，请重新生成方案');
  if (new Set(images.map(image => image?.id)).size < images.length)
    throw refuse('方案里有重复的图片，请重新生成方案');
}

function checkSkuImages({ images = [] }: ProductPlan, { skus }: ImageContext): void {
  const shown = new Set(images.filter(({ kind }) => kind === 'sku').flatMap(({ sku_ids }) => sku_ids));
  const missing = skus.find(({ id }) => !shown.has(id));
  if (missing) throw refuse(`SKU“${skuLabel(missing)}”还没有SKU图，请重新生成方案`);
}

/** One row for each SKU. Prices and stocks are the seller's, so a row has nothing but texts. */
function checkSkuTexts({ sku_copy }: ProductPlan, { skus, known }: ImageContext): void {
  const rows = asList(sku_copy).map(row => (isRecord(row) ? row : {}));
  const isText = ({ id, value1, value2, fact_ids, ...others }: Record<string, unknown>) =>
    known.sku_ids.has(id) &&
    [value1, value2].every(value => typeof value === 'string') &&
    Object.keys(others).length === 0;
  const ids = new Set(rows.map(({ id }) => id));
  if (rows.length !== skus.length || ids.size < rows.length || !rows.every(isText))
    throw refuse('方案里的SKU文案与当前SKU不一致，请重新生成SKU文案');
}

/** Images that were designed have been checked one by one. */
function checkDetails(plan: ProductPlan, context: ImageContext): void {
  const { image_system_version, image_content_version, selling_points, detail_plan } = plan;
  if (image_content_version === 2) validateBundle(plan as ContentBundle, { ...context, selling_points });
  else if (image_system_version !== 2 && detail_plan) {
    validateTypedDetailPlan(detail_plan, { ...context, image_system_version });
    checkTypedImages(plan.images, detail_plan);
  }
}
