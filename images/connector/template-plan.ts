import type { ImageProfile } from '../../contract/images/channels.ts';
import { drawingMethod } from '../../contract/images/drawn-images.ts';
import { partsOf } from '../../contract/images/painted-parts.ts';
import type { FailureReason } from '../../contract/images/production.ts';
import type { ContentBundle, ImageKind, ImageSlot } from '../../contract/images/suite.ts';
import { MOST_DETAILS } from '../../contract/limits.ts';
import { skuValues } from '../../contract/products/fact-texts.ts';
import type { ProductionInput } from '../../contract/products/orders.ts';
import { messageOf } from '../../platform/failure.ts';
import { Refusal, refuse } from '../../platform/refusal.ts';
import { sourceImages } from '../../skus/photos/sop-source-images.ts';
import { NeedsReviewError } from '../design/needs-review.ts';
import { planningContext } from '../design/planning-context.ts';
import { validateBundle } from '../design/sop-image-content-v2/index.ts';
import { referencesForSlot, requirePrimary } from '../design/sop-product-anchors.ts';
import type { Draw } from '../local/drawn-image.ts';
import { capabilityFor } from '../providers/sop-image-capabilities.ts';
import { modelOf } from '../providers/sop-seedream-flash.ts';
import { areSkusFramed } from './draw-image.ts';
import { drawnBeside, requireDrawable } from './drawn-slots.ts';
import { partsFor } from './parts/plan-parts.ts';
import type { ConnectorSlot } from './plan-record.ts';
import { newSlot, type PlannedImages } from './planned-images.ts';
import { promptsFor } from './prompts.ts';

/** What a local program may choose for images that nobody has planned. */
interface TemplateWish {
  /** Photos that show a style. */
  reference_ids?: string[];
  detail_count?: number;
}

/** What the main images of a product show when nobody has planned them. Its detail images go through the same subjects. */
const USUAL_SUBJECTS = [
  '产品主体',
  '主要卖点',
  '使用场景',
  '细节特写',
  '材质做工',
  '尺寸规格',
  '功能展示',
  '包装内容',
  '卖点组合',
  '商品信息汇总',
];

/** How the images of an order are made that weren't designed: most are drawn here, and a model paints the others as a whole. */
export async function templateImages(
  input: ProductionInput,
  profile: ImageProfile,
  wish: TemplateWish,
  draw: Draw,
): Promise<PlannedImages> {
  const { reference_ids, detail_count } = wish;
  const model = modelOf(profile);
  return {
    v2: false,
    slots: await templateSlots(input, profile, wish, draw),
    photos: sourceImages(input),
    draft: { images: input.image_plan, reference_ids, detail_count },
    model,
    model_name: model,
    provider: capabilityFor(profile.protocol).provider,
  };
}

async function templateSlots(
  input: ProductionInput,
  profile: ImageProfile,
  wish: TemplateWish,
  draw: Draw,
): Promise<ConnectorSlot[]> {
  requirePrimary(sourceImages(input));
  const images = input.image_plan?.length ? input.image_plan : usualImages(input, wish);
  // Its prompts are too short for a whole image.
  if (profile.protocol === 'jimeng46_cv' && !images.every(drawingMethod))
    throw refuse('即梦只能画场景和背景，这些图片要由模型整张制作，请换一个图片渠道');
  if (input.image_content_version === 2) requireSuite(input);
  const areFramed = await areSkusFramed(images, input, draw);
  const promptOf = promptsFor(input, profile);
  const counts: Record<ImageKind, number> = { main: 0, detail: 0, sku: 0 };
  return images.map(image => {
    const { kind, copy, scene, recipe, width, height, sku_ids } = image;
    counts[kind] += 1;
    const method = drawingMethod(image);
    const issue = templateIssue(image, input);
    const painted = !method && !issue ? promptOf(image) : undefined;
    const parts = method && !issue ? partsFor(image, promptOf, { id: profile.id, model: profile.model }) : {};
    const painted_parts = partsOf(parts).map(({ content_digest }) => content_digest);
    return newSlot(image, {
      order: counts[kind],
      method: method ?? 'provider_full_generation',
      issue,
      prompt_bundle: painted?.prompt_bundle,
      parts,
      content: {
        method,
        kind,
        copy,
        scene,
        recipe,
        width,
        height,
        sku_ids,
        references: issue ? [] : referencesForSlot(sourceImages(input), image, input),
        beside: method && !issue && drawnBeside(image, input, areFramed),
        styles: input.style_profiles?.map(({ digest }) => digest),
        ...(painted && { prompt: painted.prompt_bundle.prompt, profile: profile.id, model: profile.model }),
        // Of all others, the digests of earlier versions stay valid. Otherwise they would be paid again.
        ...(painted_parts.length > 0 && { parts: painted_parts }),
      },
    });
  });
}

/** Why an image can't be made from the product's data. The seller settles it there. */
export function templateIssue(
  image: ImageSlot,
  input: ProductionInput,
): Pick<FailureReason, 'code' | 'reason'> | undefined {
  try {
    requireDrawable(image, input);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const code = error instanceof NeedsReviewError ? error.analysis.reason : 'image_recipe_invalid';
    return { code, reason: messageOf(error) };
  }
}

/** Fails when the product's data don't give exactly these images any more. */
export function requireSuite(input: ProductionInput): void {
  const { image_plan: images, detail_plan, style_references, image_support } = input;
  const bundle = { image_content_version: 2, images, detail_plan, style_references, image_support };
  validateBundle(bundle as ContentBundle, planningContext(input));
}

/** What was chosen for images that nobody has planned. */
export function usualWish(slots: Pick<ConnectorSlot, 'kind' | 'reference_ids'>[]): TemplateWish {
  const detail_count = slots.filter(({ kind }) => kind === 'detail').length;
  return { reference_ids: slots[0]?.reference_ids, detail_count };
}

/** Ten main images, the wanted number of detail images, and one for each SKU. */
function usualImages(
  input: ProductionInput,
  { reference_ids = [], detail_count }: TemplateWish,
): ImageSlot[] {
  const photos = sourceImages(input).map(({ asset_id }) => asset_id);
  if (!Array.isArray(reference_ids) || !reference_ids.every(id => photos.includes(id)))
    throw refuse('所选的参考图不在商品照片里，请重新选择', 400);
  if (!Number.isSafeInteger(detail_count) || Number(detail_count) < 1 || Number(detail_count) > MOST_DETAILS)
    throw refuse(`请选择详情图数量，1 至 ${MOST_DETAILS} 张`, 400);
  const image = (kind: ImageKind, index: number, scene: string): ImageSlot => ({
    id: `${kind}-${index + 1}`,
    kind,
    order: index + 1,
    label: scene,
    scene,
    copy: '',
    sku_ids: [],
    fact_ids: [],
    reference_ids,
    ...(kind === 'detail' ? { width: 750, height: 1000 } : { width: 1024, height: 1024 }),
  });
  const subjects = [...USUAL_SUBJECTS, ...USUAL_SUBJECTS.map(subject => `${subject}，换一个角度`)];
  const details = subjects.slice(0, detail_count).map((subject, index) => image('detail', index, subject));
  const skus = input.form?.skus?.map(
    (sku, index): ImageSlot => ({ ...image('sku', index, skuValues(sku)), sku_ids: [sku.id] }),
  );
  return [
    ...USUAL_SUBJECTS.map((subject, index) => image('main', index, subject)),
    ...details,
    ...(skus ?? []),
  ];
}
