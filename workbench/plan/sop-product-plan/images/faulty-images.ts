/*
 * Lists what keeps a plan's images of the chosen types from being made. A point holds a code, a
 * field, the fault and the remedy, and the fault is false or undefined when the check passes. The
 * validators throw refusals, which refusalOf turns into text, so one run can report several
 * faults. imagePoints first asks for the product's photo, then checks the plan as a whole, then
 * looks for chosen types without images, and last checks single images. The plan's version fields
 * decide which validators run, and checkRecipe leaves out what the check of the whole plan has
 * covered.
 */
import type {
  ContentBundle,
  ImageFact,
  ImageSlot,
  PlanningSource,
} from '../../../../contract/images/planned-image.ts';
import type { DraftSku } from '../../../../contract/listings/drafts.ts';
import type { OrderedImageType, ProductPlan } from '../../../../contract/products/plan.ts';
import { validateBundle as validateContents } from '../../../../images/design/sop-image-content-v2/index.ts';
import {
  validateCounts,
  validateBundle as validateDesigns,
} from '../../../../images/design/sop-image-director/index.ts';
import { referencesForSlot, requirePrimary } from '../../../../images/design/sop-product-anchors.ts';
import { STANDARD_BACKGROUNDS } from '../../../../images/design/standard-backgrounds.ts';
import { validateSceneCards } from '../../../../images/local/sop-t1-scenes.ts';
import { orderableImages } from '../../../../images/plans/sop-image-workbench/index.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { type Point, refusalOf } from '../blocking-items.ts';
import { claimsToBeMade } from './fields-and-sizes.ts';
import { validateStandardHero } from './standard-hero.ts';
import { validateTypedDetailPlan } from './typed-details.ts';

/** What images are checked against. */
interface Context {
  facts: ImageFact[];
  skus: DraftSku[];
  sources: PlanningSource[];
  /** Nobody has to plan any. */
  has_main_images: boolean;
}

/**
 * The names that the seller reads in the message about a type without planned images.
 */
const TYPE_NAMES: Record<OrderedImageType, string> = {
  main: '标准主图',
  marketing_main: '营销主图',
  detail: '详情图',
  sku: 'SKU图',
};
const PLAN_AGAIN = '请到“商品图片”重新规划图片';
const PLAN_IMAGE_AGAIN = '请到“商品图片”修改这张图片';

/** The seller orders marketing images apart from the other main ones. */
export function orderedType({ kind, purpose }: ImageSlot): OrderedImageType {
  // Purpose matters for main images alone: a detail image with the purpose 'marketing' still
  // counts as 'detail'.
  return kind === 'main' && purpose === 'marketing' ? 'marketing_main' : kind;
}

/** Whether a plan's images of the chosen types can be made. Each plan follows the rules of the system that has made it. */
export function imagePoints(plan: ProductPlan, types: OrderedImageType[], context: Context): Point[] {
  // A missing photo is reported by itself, as the checks below would mostly repeat it for other
  // fields.
  const noPhoto = refusalOf(() => requirePrimary(context.sources));
  // Without the product's photo, no image passes.
  if (noPhoto)
    return [
      ['product_primary_missing', 'source_images', noPhoto, '在当前方案指定真实产品主图并重新确认版本'],
    ];
  const { images = [] } = plan;
  const planned = new Set(images.map(orderedType));
  // The pattern matches both 'main' and 'marketing_main', so has_main_images excuses these two.
  // Chosen detail and SKU images always have to be planned.
  const isMissing = (type: OrderedImageType) =>
    !planned.has(type) && !(context.has_main_images && /main/.test(type));
  // A marketing image with cards is checked even when its type isn't chosen.
  const due = images.filter(
    image => types.includes(orderedType(image)) || image.image_type === 'marketing_hero',
  );
  return [
    ...planPoints(plan, context),
    ...types.map(
      (type): Point => [
        'image_plan_missing',
        `image_plan.${type}`,
        isMissing(type) && `所选图片类型缺少生产计划：${TYPE_NAMES[type]}`,
        '请先规划这类图片，或不再选择这个类型',
      ],
    ),
    ...due.flatMap(image => singlePoints(image, plan, context)),
  ];
}

function planPoints(plan: ProductPlan, context: Context): Point[] {
  // The order decides: system version 2 with content version 3 is designed, any other plan with
  // content version 2 goes to the templates, and the rest are checked as typed plans.
  if (isDesigned(plan)) return designPoints(plan, context);
  return isDrawn(plan) ? templatePoints(plan, context) : typedPoints(plan, context);
}

function isDesigned({ image_system_version, image_content_version }: ProductPlan): boolean {
  return image_system_version === 2 && image_content_version === 3;
}

/** Templates draw the plan's images. */
function isDrawn({ image_content_version }: ProductPlan): boolean {
  return image_content_version === 2;
}

function designPoints(plan: ProductPlan, context: Context): Point[] {
  // A plan with design_qa_version 2 has to have a count contract; checkCounts refuses it when
  // there is none. Without either field, counts aren't checked.
  const isCounted = plan.count_contract || plan.design_qa_version === 2;
  // When no image can be ordered, the design check is skipped below, because it calls
  // orderableImages too and would report the same refusal a second time.
  const nothingToMake = refusalOf(() => orderableImages(plan));
  // The count contract is left out here, since counts have a point of their own that looks at the
  // full list of images.
  const check = () => validateDesigns({ ...orderableImages(plan), count_contract: null }, context);
  return [
    [
      'image_count_invalid',
      'image_plan',
      isCounted ? refusalOf(() => checkCounts(plan, context)) : undefined,
      '回到图片素材，系统将依据当前商品资料自动更新规划；保留已采用与历史成果',
    ],
    ['image_material_missing', 'image_plan', nothingToMake, '请补充这些图片需要的商品事实或照片'],
    ['image_design_invalid', 'image_plan', nothingToMake ? undefined : refusalOf(check), PLAN_AGAIN],
  ];
}

/** When the seller has typed something that can't stand on an image, planning the images anew doesn't help. */
function faultOf({ images }: ProductPlan, check: () => void): string | undefined {
  const typed = images?.find(({ manual, needs_processing }) => manual && needs_processing);
  const fault = refusalOf(check);
  // Nothing is reported while the check passes, even if an image is marked. When it fails, the
  // text of the first marked image that the seller has edited takes the place of the validator's
  // message.
  return fault && (typed?.needs_processing ?? fault);
}

function checkCounts({ count_contract, images = [] }: ProductPlan, { skus }: Context): void {
  if (!count_contract) throw refuse('当前图片规划没有约定图片数量');
  const { sku } = validateCounts(count_contract, images, '当前图片规划');
  // The contract and the images can agree and still be out of date: two planned SKU images for a
  // product that now has three SKUs are refused.
  if (sku !== skus.length) throw refuse(`图片规划有 ${sku} 张SKU图，商品有 ${skus.length} 个SKU`);
}

function templatePoints(plan: ProductPlan, context: Context): Point[] {
  const { images = [], selling_points } = plan;
  // Counted over the whole plan, whether or not main images are among the chosen types.
  const heroes = images.filter(({ image_type }) => image_type === 'standard_hero').length;
  return [
    [
      'image_content_v2_invalid',
      'image_plan',
      faultOf(plan, () => validateContents(plan as ContentBundle, { ...context, selling_points })),
      PLAN_AGAIN,
    ],
    [
      'standard_hero_missing',
      'image_plan.standard_hero',
      heroes !== STANDARD_BACKGROUNDS.length && `标准主图要正好 2 张，现在有 ${heroes} 张`,
      '补齐两张真实主体标准主图',
    ],
  ];
}

function typedPoints(plan: ProductPlan, context: Context): Point[] {
  const { images = [], detail_plan, image_system_version } = plan;
  // SKU images need no type. The others are reported for system version 1 alone, by their position
  // among all images: after one SKU image, an untyped main image is number 2.
  const untyped = images.filter(({ kind, image_type }) => kind !== 'sku' && !image_type);
  return [
    ...(image_system_version === 1 ? untyped : []).map(
      (image): Point => [
        'image_type_missing',
        `image_plan.${image.id}`,
        `第 ${images.indexOf(image) + 1} 张图片还没有画法`,
        PLAN_IMAGE_AGAIN,
      ],
    ),
    [
      'detail_plan_invalid',
      'detail_plan',
      detail_plan &&
        refusalOf(() => validateTypedDetailPlan(detail_plan, { ...context, image_system_version })),
      PLAN_AGAIN,
    ],
  ];
}

function singlePoints(image: ImageSlot, plan: ProductPlan, context: Context): Point[] {
  const { id, kind, image_type } = image;
  // A designed SKU image can get its photo later.
  const needsPhoto = kind === 'sku' && !(isDesigned(plan) && image.needs_input);
  const field = `image_plan.${id}`;
  // All three checks run independently, so one image can give several points. The photo check
  // applies to SKU images, and the recipe check returns early for images that it doesn't concern.
  return [
    [
      'image_already_finished',
      field,
      claimsToBeMade(image) && `图片计划不能冒充正式成品：${id}`,
      PLAN_IMAGE_AGAIN,
    ],
    [
      'sku_anchor_missing',
      field,
      needsPhoto ? refusalOf(() => checkPhotos(image, plan, context)) : undefined,
      '请为这个SKU选一张照片',
    ],
    [
      image_type === 'marketing_hero' ? 'marketing_hero_invalid' : 'standard_hero_invalid',
      `${field}.recipe`,
      refusalOf(() => checkRecipe(image, plan, context)),
      PLAN_IMAGE_AGAIN,
    ],
  ];
}

function checkPhotos(image: ImageSlot, plan: ProductPlan, { sources, skus }: Context): void {
  const { image_system_version, image_content_version } = plan;
  // Called for its refusal; the references that it finds aren't used here.
  referencesForSlot(sources, image, { image_system_version, image_content_version, form: { skus } });
}

/** Most images were checked with their whole plan. */
function checkRecipe(image: ImageSlot, plan: ProductPlan, context: Context): void {
  const { image_type, recipe } = image;
  // Designed images have been through validateDesigns, and an image with neither type nor recipe
  // has nothing to check here.
  if (isDesigned(plan) || (!image_type && !recipe)) return;
  // These recipes belong to the content that templatePoints checks with the whole plan.
  if (isDrawn(plan) && (recipe?.template_id === 'M2' || recipe?.content_version === 2)) return;
  // An image with a recipe but no type ends up at validateStandardHero, which refuses it for its
  // type. Typed details are checked one by one unless typedPoints has already checked their detail
  // plan.
  if (image_type === 'marketing_hero') validateSceneCards(image, context);
  else if (image_type !== 'typed_detail') validateStandardHero(image, context.sources);
  else if (isDrawn(plan) || !plan.detail_plan) checkDetail(image, plan, context);
}

/**
 * Wraps the image in a detail plan of one item, so that the validator for whole plans can judge it
 * alone.
 */
function checkDetail(image: ImageSlot, { image_system_version }: ProductPlan, context: Context): void {
  const { canvas_version, detail_type } = image.recipe ?? {};
  // Any canvas version other than 2, or none, is checked by the rules of version 1.
  const version = canvas_version === 2 ? 2 : 1;
  // For a D4 image the type is also entered as requested; the other types leave requested_types
  // out. The type is read from the recipe, not from the image.
  const detail_plan = {
    version,
    items: [image],
    decisions: [],
    ...(detail_type === 'D4' && { requested_types: [detail_type] }),
  };
  validateTypedDetailPlan(detail_plan, { ...context, image_system_version });
}
