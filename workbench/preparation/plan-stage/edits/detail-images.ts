/*
 * Replaces the detail images of a plan with newly planned ones. The items come either from the
 * wish itself or from a plan built out of the product's data and the plan's selling points. Both
 * ways then run through the same steps: narrowing to the requested types, setting the scene mode,
 * validation, and projection into the plan's image list. The given plan is copied, never changed
 * in place.
 */
import {
  DETAIL_TYPES,
  type DetailDecision,
  type DetailPlan,
  type DetailType,
  type ImageKind,
  type ImageSlot,
} from '../../../../contract/images/planned-image.ts';
import { categoryNames } from '../../../../contract/listings/drafts.ts';
import { isFilled, isRecord } from '../../../../contract/payload.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import { imageData, type PlannedProduct } from '../../../../images/plans/planned-product.ts';
import { refuse } from '../../../../platform/refusal.ts';
import {
  buildTypedDetailPlan,
  detailImageProjection,
  detailTypeOf,
  validateTypedDetailPlan,
} from '../../../plan/sop-product-plan/index.ts';

/** What is behind the product in a scene: drawn here, or by a model. */
const SCENE_MODES = ['local', 'ai_background'] as const;
type SceneMode = (typeof SCENE_MODES)[number];

/** Plans the detail images anew: those that the seller wants, or exactly the given ones. */
export function editDetailPlan(plan: ProductPlan, wish: unknown, product: PlannedProduct): ProductPlan {
  const { selling_points, image_system_version } = plan;
  const context = {
    category: categoryNames(product.form).filter(isFilled),
    ...imageData(product),
    selling_points,
    image_system_version,
  };
  // Null is a valid wish: it names no types and no mode, so the plan is built from the context
  // alone. Undefined is refused like any other value that is no record.
  if (wish !== null && !isRecord(wish))
    throw refuse('详情图的选择没有保存，请重新打开这个商品，再试一次', 400);
  const { items, ...wishes } = wish ?? {};
  const types = requestedTypes(wishes.requested_types);
  const mode = sceneMode(wishes.visual);
  // The cast proves nothing about the items, so they are checked to be records before their types
  // and recipes are read.
  const given = Array.isArray(items) && ({ ...wishes, items } as DetailPlan);
  const complete = given || buildTypedDetailPlan({ requested_types: types }, context);
  if (!complete.items.every(isRecord)) throw refuse('详情图的选择没有保存，请重新打开这个商品，再试一次');

  const chosen = types ? onlyTypes(complete, types) : complete;
  const detail_plan: DetailPlan = { ...chosen, items: chosen.items.map(item => withMode(item, mode)) };
  // Validation comes after narrowing and setting the mode, so it judges exactly what is stored.
  validateTypedDetailPlan(detail_plan, context);
  const of = (wanted: ImageKind) => plan.images?.filter(({ kind }) => kind === wanted) ?? [];
  const details = detail_plan.items.map(detailImageProjection);
  // Sellers know the images by their numbers, and see them in this order.
  return { ...plan, detail_plan, images: [...of('main'), ...details, ...of('sku')] };
}

/**
 * Anything but an array means no restriction. An empty array is a restriction, and leaves no
 * items.
 */
function requestedTypes(types: unknown): DetailType[] | undefined {
  if (!Array.isArray(types)) return undefined;
  if (new Set(types).size < types.length || !types.every(type => DETAIL_TYPES.includes(type)))
    throw refuse('typed Detail Plan 类型选择无效');
  return types;
}

/**
 * Without a mode the recipes keep theirs. An unknown one, such as 'x', is refused.
 */
function sceneMode(visual: unknown): SceneMode | undefined {
  const scene = isRecord(visual) && visual.D3;
  const wanted = isRecord(scene) && scene.mode;
  if (!wanted) return undefined;
  const mode = SCENE_MODES.find(known => known === wanted);
  if (!mode) throw refuse('请选择使用场景图的背景怎样画：在本机绘制，或由AI画');
  return mode;
}

/**
 * An item without a recognisable type is dropped. Decisions on unwanted types stay in the list,
 * but are marked as not requested.
 */
function onlyTypes(plan: DetailPlan, requested_types: DetailType[]): DetailPlan {
  const isWanted = (type: DetailType | undefined) => type !== undefined && requested_types.includes(type);
  return {
    ...plan,
    requested_types,
    items: plan.items.filter(item => isWanted(detailTypeOf(item))),
    decisions: ((plan.decisions ?? []) as DetailDecision[]).map(
      (decision): DetailDecision =>
        isWanted(decision.type) ? decision : { ...decision, status: 'not_requested' },
    ),
  };
}

function withMode(item: ImageSlot, mode: SceneMode | undefined): ImageSlot {
  const { recipe } = item;
  if (!mode || !recipe?.visual || detailTypeOf(item) !== 'D3') return item;
  return { ...item, recipe: { ...recipe, visual: { ...recipe.visual, mode } } };
}
