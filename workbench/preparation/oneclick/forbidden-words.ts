import type { ImageSlot } from '../../../contract/image-suite.ts';
import { blockingRuleHits, ruleHits } from '../../plan/sop-product-plan/index.ts';

/** The texts of one image, and the words that the marketplace forbids. */
interface ImageTexts {
  id: string;
  title: string;
  subtitle: string;
  labels: { text: string }[];
}

/** Why these texts can't stand on an image, for the seller. Empty when they can. */
export function forbiddenIn(
  { id, title, subtitle, labels }: ImageTexts,
  { rule_words }: { rule_words: object },
): string {
  const copy = [title, subtitle, ...labels.map(({ text }) => text)].join(' ');
  const image = { id, kind: 'main', copy } as ImageSlot;
  const words = blockingRuleHits(ruleHits({ images: [image] }, rule_words, { image_only: true })).map(
    ({ word }) => word,
  );
  return words.length > 0 ? `图片文案命中违禁词：${words.join('、')}` : '';
}
