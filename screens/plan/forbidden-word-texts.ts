import type { ImageSlot } from '../../contract/images/planned-image.ts';
import type { RuleHit } from '../../contract/products/forbidden-words.ts';

/** The law forbids the word. Other words are only advised against. */
export function isBlockingRuleHit({ severity }: Pick<RuleHit, 'severity'>): boolean {
  return severity === 'blocking';
}

/** Where a forbidden word stands. Images are known by their numbers. */
export function placeOfWord({ field, ref, label }: RuleHit, images: ImageSlot[] = []): string {
  const number = images.findIndex(({ id }) => id === ref) + 1;
  return field === 'images' && number > 0 ? `第 ${number} 张图片的文字` : label;
}

/** Which words must not or should not be used. */
export function wordNotes(hits: RuleHit[]): string[] {
  const words = (blocking: boolean) =>
    [...new Set(hits.filter(hit => isBlockingRuleHit(hit) === blocking).map(({ word }) => `“${word}”`))].join(
      '、',
    );
  const [forbidden, unwanted] = [words(true), words(false)];
  return [
    ...(forbidden ? [`广告法不允许用${forbidden}，请换一种说法。`] : []),
    ...(unwanted ? [`平台不建议用${unwanted}，最好换一种说法。`] : []),
  ];
}
