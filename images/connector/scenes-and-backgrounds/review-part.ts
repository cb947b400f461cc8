import type { PlanningSource } from '../../../contract/images/planned-image.ts';
import type { SlotReviewContext, SlotReviewResult } from '../../../contract/images/reviews.ts';
import type { ConnectorSlot } from '../plan-fields.ts';

const NO_TEXT = '场景卡必须无文字，最终中文由程序渲染';
/** It is asked whether the product is the one of the photo. */
const NO_PRODUCT = '画面里没有商品是对的，这时 anchor_verified 为 true';
const BACKGROUND = `仅背景环境：不出现商品主体、同类商品和任何可见文字，商品最后按实拍照片放上去；${NO_PRODUCT}`;

/** What whoever checks a painted part has to know. It shows neither the product nor a word. */
export function partContext(
  { scene_card, detail_background, change_contract }: ConnectorSlot,
  [photo]: PlanningSource[],
): Partial<SlotReviewContext['image_plan']> {
  if (!scene_card)
    return { scene: BACKGROUND, detail_background: detail_background?.visual, change_contract };
  const { card_id, label, fact_source } = scene_card.recipe;
  return {
    scene: `仅本卡场景视觉：${label}；禁止新增任何可见文字，最终中文由程序后置；无赠品/额外商品，也不画商品本身；${NO_PRODUCT}`,
    scene_card: { card_id, label, fact_source, primary_quantity: photo?.depicted_quantity },
    change_contract,
  };
}

/** Whether an answer says what can be read on a part. Without that, nobody should pay for another one, or accept this one. */
export function tellsText({ passed, checks }: SlotReviewResult): boolean {
  return !passed || typeof checks?.observed_text === 'string';
}

/** A model may let a part pass although it reads something on it. */
export function withoutText(answer: SlotReviewResult): SlotReviewResult {
  const { checks = {} } = answer;
  if (!checks.observed_text?.trim()) return answer;
  const issues = [...(checks.issues ?? []), NO_TEXT];
  return { ...answer, passed: false, checks: { ...checks, issues } };
}
