import { canonicalJson } from '../../../../contract/canonical-json.ts';
import type { DetailPlan, DetailType, ImageSlot } from '../../../../contract/images/planned-image.ts';
import { asList, isRecord } from '../../../../contract/payload.ts';
import {
  buildDetailPlan,
  type DetailContext,
  validateDetail,
} from '../../../../images/design/sop-detail-template/index.ts';
import { refuse } from '../../../../platform/refusal.ts';

/** What detail images are made from and checked against. */
type TypedDetailContext = DetailContext & {
  category?: string[];
  image_system_version?: number;
};

/** A detail image of each kind that the product has data for. */
export function buildTypedDetailPlan(
  { requested_types = [] }: { requested_types?: DetailType[] },
  { category = [], facts = [], skus = [], sources = [], selling_points = [] }: TypedDetailContext,
): DetailPlan {
  return buildDetailPlan({
    category,
    requested_types,
    facts,
    skus,
    sources,
    selling_points,
    canvas_version: 2,
  });
}

/** The plan, when the product's current data would give the same images. */
export function validateTypedDetailPlan(plan: DetailPlan, context: TypedDetailContext): DetailPlan {
  const { version, items, requested_types } = isRecord(plan) ? plan : ({} as Partial<DetailPlan>);
  if ((version !== 1 && version !== 2) || !Array.isArray(items) || !items.every(isRecord))
    throw refuse('详情图规划不完整，请重新生成方案');
  if (items.some(({ recipe }) => (recipe?.canvas_version === 2 ? 2 : 1) !== version))
    throw refuse('详情图的尺寸不一致，请重新生成方案');
  // A close-up needs a photo of its own, so it is only made when somebody wants it.
  if (items.some(item => detailTypeOf(item) === 'D4') && !asList(requested_types).includes('D4'))
    throw refuse('方案里有一张没有选过的细节图，请选上它，或重新生成方案');

  const allow_legacy_d4 = context.image_system_version !== 1;
  for (const item of items) validateDetail(item, { ...context, allow_legacy_d4 });
  return plan;
}

/** The image of a plan that stands for an item of its detail plan. */
export function detailImageProjection(item: ImageSlot, index: number): ImageSlot {
  const { width, height, copy = '', scene = '', recipe } = item;
  const { sku_ids = [], reference_ids = [], fact_ids = [] } = item;
  const id = item.id || `detail-typed-${index + 1}`;
  const detail_type = detailTypeOf(item);
  const image: ImageSlot = {
    id,
    kind: 'detail',
    order: index + 1,
    width,
    height,
    sku_ids,
    copy,
    scene,
    reference_ids,
    fact_ids,
    image_type: 'typed_detail',
    detail_type,
    recipe: recipe ?? { detail_type, version: 1 },
    detail_plan_item_id: id,
  };
  if (recipe?.content_version === 2) image.purpose = 'detail';
  return structuredClone(image);
}

/** Refuses typed images that aren't the ones of the detail plan. Beside what they show, they may have marks of their own. */
export function checkTypedImages(images: ImageSlot[] = [], { items }: DetailPlan): void {
  const planned = new Map(items.map(detailImageProjection).map(image => [image.id, image]));
  const typed = images.filter(({ image_type }) => image_type === 'typed_detail');
  const isPlanned = (image: ImageSlot) => {
    const expected = planned.get(image.id);
    return expected && canonicalJson({ ...image, ...expected }) === canonicalJson(image);
  };
  if (typed.length !== planned.size || !typed.every(isPlanned))
    throw refuse('详情图和它的规划不一致，请重新生成方案');
}

export function detailTypeOf({ detail_type, recipe }: ImageSlot): DetailType | undefined {
  return detail_type ?? recipe?.detail_type;
}
