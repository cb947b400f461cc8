import type { PlanningSource } from '../../../contract/images/planned-image.ts';
import { photoOf } from '../sop-image-director/messages.ts';
import type { PromptContext, PromptReferencePhoto } from './context.ts';
import { isSetting } from './image-kinds.ts';

/** What the image model does with each photo. */
export function photoLines({ slot, strategy, anchors, styles, bindings, sku }: PromptContext): string {
  const own = sku ? anchors.filter(photo => skuIds(photo).includes(sku.id)) : [];
  const { design, planning_primary_asset_id: primaryId } = slot.recipe ?? {};
  const named = design?.evidence_binding.map(photoOf) ?? [];
  const parts = anchors.filter(({ asset_id }) => named.includes(asset_id) && asset_id !== primaryId);
  const others = anchors.filter(photo => !own.includes(photo) && !parts.includes(photo));
  const use = isSetting(strategy)
    ? '只用来配合光线和色调'
    : own.length > 0
      ? '只用来看清结构，颜色、款式和件数不照它'
      : '商品外观以此为准';
  const primary = styles.filter(({ asset_id }) => asset_id === bindings.primary_style_asset_id);
  const preferred = primary.length > 0 && styles.length > 1 ? `，以图${numbers(primary)}风格优先` : '';
  return [
    own.length > 0 && `参考图${numbers(own)}是本规格的实拍，商品外观以此为准。`,
    others.length > 0 && `参考图${numbers(others)}是商品实拍，${use}。`,
    parts.length > 0 && `参考图${numbers(parts)}拍的是文字说到的地方，这一处照它画。`,
    styles.length > 0 &&
      `参考图${numbers(styles)}仅参考构图、光线、色调和氛围${preferred}，不沿用其中的商品和文字。`,
  ]
    .filter(line => line)
    .join('');
}

export function skuIds({ sku_ids = [], planning_sku_ids = [] }: PlanningSource): string[] {
  return [...sku_ids, ...planning_sku_ids];
}

export function numbers(photos: PromptReferencePhoto[]): string {
  return photos.map(({ input_index }) => input_index).join('、');
}
