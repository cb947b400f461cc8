/*
 * Plans one image per SKU, pairing the SKU's own text with the single product photo that shows it.
 * A SKU with a problem still gets its slot, with the reason in `waits`, so no SKU is dropped here.
 */
import type { PlanningSource } from '../../../contract/images/planned-image.ts';
import { skuImageText } from '../../../contract/images/sku-image-wording.ts';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { forbiddenWordIn } from '../../../contract/products/forbidden-words.ts';
import { SKU_PHOTO } from '../../../contract/recognized-messages.ts';
import { message } from './messages.ts';
import { addSlot, type Suite } from './one-image.ts';
import { fitsImage } from './readable-lines.ts';

/** Designs an image for each SKU, from the photo that shows it. */
export function addSkuImages(suite: Suite, skus: DraftSku[]): void {
  const photosOf = photosBySku([...suite.sources.values()]);
  const taken = new Set<string>();
  for (const sku of skus) {
    // A photo counts only when its role starts with `product_`.
    const photos = (photosOf.get(sku.id) ?? []).filter(({ role }) => role.startsWith('product_'));
    // With two or more candidates none is picked: the source is null and `flawOf` asks for a
    // choice.
    const source = photos.length === 1 ? (photos[0] ?? null) : null;
    const text = skuImageText(sku);
    // Text and photo count together: two SKUs may share a photo if their texts differ.
    const look = `${text}\n${source?.asset_id}`;
    // Checked before this look is recorded, so the first SKU with it passes and later ones wait.
    const waits = flawOf(text, photos.length, taken.has(look));
    if (source) taken.add(look);
    addSlot(suite, {
      id: `v2-sku-${sku.id}`,
      kind: 'sku',
      role: 'sku',
      message: message('sku', text === '' ? [] : [text], []),
      task: '规格选择：认准要买的是哪一款',
      text_goal: '把规格和实物对上',
      change: '边框和其他规格图对齐，只换商品',
      sku,
      source,
      ...(waits && { waits: [text, waits].filter(part => part !== '').join('：') }),
    });
  }
}

/**
 * Returns the first problem only, photos before text, so later ones show up once earlier ones are
 * solved.
 */
function flawOf(text: string, photos: number, isTaken: boolean): string | undefined {
  if (photos === 0) return `还没有${SKU_PHOTO}；请选一张，或上传一张`;
  if (photos > 1) return `有 ${photos} 张照片都可以作${SKU_PHOTO}；请只选一张`;
  if (text === '') return '还没有规格文字；请先填写这个SKU的规格';
  const word = forbiddenWordIn(text);
  if (word) return `广告法不允许把“${word}”写在图上；请修改这个SKU的规格`;
  if (!fitsImage(text)) return '规格文字太长，图上看不清；请改短';
  return isTaken ? '和另一个规格的文字、照片都相同；请写清区别，或换一张照片' : undefined;
}

function photosBySku(sources: PlanningSource[]): Map<string, PlanningSource[]> {
  const photos = new Map<string, PlanningSource[]>();
  // A photo that shows several SKUs is listed under each of them, in the order of the sources.
  for (const source of sources)
    for (const id of skusIn(source)) photos.set(id, [...(photos.get(id) ?? []), source]);
  return photos;
}

/** The SKUs that a photo shows. */
export function skusIn({ sku_ids, planning_sku_ids }: PlanningSource): string[] {
  // An empty `sku_ids` counts as an answer: the planning ids are used only when it is null or
  // undefined.
  return sku_ids ?? planning_sku_ids ?? [];
}
