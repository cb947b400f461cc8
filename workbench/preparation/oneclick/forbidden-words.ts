/*
 * Joins the title, subtitle and label texts of one image, runs them through the rule check of the
 * product plan as if they were a planned main image, and names the blocking words in one message.
 */
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import type { OneclickInput } from '../../../images/oneclick/product-input.ts';
import type { ImageCopy } from '../../../images/oneclick/set-record.ts';
import { blockingRuleHits, ruleHits } from '../../plan/sop-product-plan/index.ts';

/** Why these texts can't stand on an image, for the seller. Empty when they can. */
export function forbiddenIn(
  { id, title, subtitle, labels }: ImageCopy,
  { rule_words }: Pick<OneclickInput, 'rule_words'>,
): string {
  const copy = [title, subtitle, ...labels.map(({ text }) => text)].join(' ');
  // The cast hides that the slot has just these three fields.
  const image = { id, kind: 'main', copy } as ImageSlot;
  const words = blockingRuleHits(ruleHits({ images: [image] }, rule_words, { image_only: true })).map(
    ({ word }) => word,
  );
  return words.length > 0 ? `图片文案命中违禁词：${words.join('、')}` : '';
}
