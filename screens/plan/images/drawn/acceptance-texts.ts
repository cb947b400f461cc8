/*
 * Works out the texts that are kept with a plan's images: it counts the slots that are paid for
 * themselves and those with painted parts, and lets unsaved input replace the result.
 */
import { isPaidFor } from '../../../../contract/images/costs.ts';
import type { AcceptanceTexts } from '../../../../contract/images/decisions.ts';
import type { ConnectorPlanView } from '../../../../contract/images/making.ts';
import { partsOf, partsText } from '../../../../contract/images/painted-parts.ts';
import type { UnsavedInput } from '../../open-product/index.ts';

const LOOKED_AT = '每张图片都通过了检查，商家看过后验收';

/** What the listing keeps about images that nobody has designed. What the seller types counts more than what the program knows. */
export function acceptanceTexts(
  { slots, model_info }: Pick<ConnectorPlanView, 'slots' | 'model_info'>,
  { acceptance }: Readonly<UnsavedInput>,
): AcceptanceTexts {
  const { length: painted } = slots.filter(({ production }) => isPaidFor(production));
  const { length: withParts } = slots.filter(slot => partsOf(slot).length > 0);
  // The leading count of parts is cut off, as the sentence counts images: one slot with two
  // painted scene cards gives “1 张里的场景由AI生成”.
  const made = [
    painted > 0 && `${painted} 张由AI生成`,
    withParts > 0 && `${withParts} 张里的${partsText(slots).replace(/^\d+ 个/, '')}由AI生成`,
  ].filter(Boolean);
  const ai_label_evidence =
    made.length > 0
      ? `${made.join('，')}（${model_info.model_name}），平台要求时请标明`
      : '全部用商品照片在本机绘制，没有用AI生成';
  return { evidence: LOOKED_AT, ai_label_evidence, ...acceptance };
}
