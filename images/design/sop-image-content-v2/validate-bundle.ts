/*
 * Checks a stored bundle against the product's current data and throws a refusal at the first
 * problem. The structure comes first, then the counts, the detail plan and the ids, then repeated
 * content, and last the single images. Marketing and detail images are rebuilt and compared by
 * validateSlot, and SKU images go to checkSkuImage.
 */
import { canonicalJson } from '../../../contract/canonical-json.ts';
import type { ContentBundle, ImageSlot } from '../../../contract/images/planned-image.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { EvidenceData } from './possible-texts.ts';
import { checkSkuImage } from './sku-image.ts';
import { styleReferences } from './style-references.ts';
import { isMarketing, isTypedDetail, supportOf } from './template-images.ts';
import { validateSlot } from './validate-image.ts';

/** Whether the product's current data support every image, and no two images show the same. */
export function validateBundle(bundle: ContentBundle, context: EvidenceData): true {
  const { image_content_version, images, image_support, detail_plan } = bundle;
  if (
    image_content_version !== 2 ||
    !Array.isArray(images) ||
    !image_support ||
    detail_plan?.content_version !== 2
  )
    throw refuse('新图片计划版本结构无效，请重新规划图片');
  const { skus = [], sources = [] } = context;
  const styles = styleReferences(bundle.style_references, sources);
  const details = images.filter(isTypedDetail);
  const designed = images.filter(image => isMarketing(image) || isTypedDetail(image));

  const { missing_reasons, ...support } = image_support;
  const { standard, marketing, detail, sku } = supportOf(images, skus.length);
  // Standard, marketing and detail images may fall short of their target, but there must be
  // exactly as many SKU images as SKUs. The stored support must equal the recount; missing_reasons
  // is left out, since supportOf doesn't give it.
  if (
    [standard, marketing, detail].some(({ target, supported_count }) => supported_count > target) ||
    sku.supported_count !== sku.target ||
    !Array.isArray(missing_reasons) ||
    canonicalJson(support) !== canonicalJson({ standard, marketing, detail, sku }) ||
    contentOf(detail_plan.items) !== contentOf(details) ||
    repeated(images.map(({ id }) => id)) !== undefined
  )
    throw refuse('图片规划需要更新：图片数量和现在的SKU对不上，请重新规划图片');
  refuseRepeated(designed);

  // The bundle's own style references replace any in the context, so each image is compared with
  // the styles it was planned with.
  for (const image of designed) validateSlot(image, { ...context, style_references: styles });
  for (const image of images) if (image.kind === 'sku') checkSkuImage(image, sources, styles.sku.asset_ids);
  return true;
}

/** What an image depends on is noted when its plan is stored, and not always in the detail plan as well. */
function contentOf(images: ImageSlot[]): string {
  return canonicalJson(
    images.map(({ dependency_refs: _, dependency_digest: __, needs_refresh: ___, ...content }) => content),
  );
}

/** Two images may have the same text when one is a main image, or when they show different parts. */
function refuseRepeated(images: ImageSlot[]): void {
  // The type is part of the key, so a D2 and a D7 image may share a text, but two D2 images may
  // not.
  const text = repeated(
    images
      .filter(({ detail_type }) => detail_type !== 'D4')
      .map(({ detail_type = 'main', recipe }) => `${detail_type}:${recipe?.text?.body.trim()}`),
  );
  if (text !== undefined) {
    const reason = text.startsWith('main:') ? '' : '重复详情主题缺少独立事实：';
    // Cuts at the first colon only, so a text with colons of its own is shown whole.
    throw refuse(`${reason}两张图片的文字都是“${text.slice(text.indexOf(':') + 1)}”，请换掉其中一条`);
  }
  const part = repeated(
    images
      .filter(({ detail_type }) => detail_type === 'D4')
      .map(({ recipe }) => JSON.stringify([recipe?.detail_asset_id, recipe?.detail_region])),
  );
  if (part !== undefined) throw refuse('两张细节特写重复使用相同来源区域，请换掉其中一处');
}

function repeated(values: string[]): string | undefined {
  // Finds a value that has already come earlier: ['a', 'b', 'a'] gives 'a', and an empty list
  // gives undefined.
  return values.find((value, index) => values.indexOf(value) < index);
}
