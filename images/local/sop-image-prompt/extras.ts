import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import { fitsImage } from '../../design/sop-image-director/readable-lines.ts';
import { pricesIn, type ToldPrice } from './prices.ts';
import type { Subject } from './subjects.ts';
import type { ToldProduct } from './told-product.ts';

/** What the seller wants on the images beside the planned texts. A first main image without a word stays so when others have some. */
export function withExtras(
  kind: 'main' | 'detail',
  subjects: Subject[],
  { name }: ToldProduct,
  settings: ImagePromptSettings,
  prices: ToldPrice[],
): Subject[] {
  const introducing = (kind === 'main' && subjects.find(({ words }) => words.length > 0)) || subjects[0];
  const hasWords = subjects.some(({ words }) => words.length > 0);
  const note = shownNote(settings);
  return subjects.map(subject => {
    const words = [
      ...(subject === introducing && settings.show_name === '是' ? [name] : []),
      ...subject.words,
      ...(subject === introducing ? prices.map(({ text }) => text) : []),
    ];
    return { ...subject, words: words.length > 0 || !hasWords ? [...words, ...note] : words };
  });
}

export function shownPrices(
  { skus }: ToldProduct,
  { show_price, price_details = '' }: ImagePromptSettings,
): ToldPrice[] {
  return show_price === '是' ? pricesIn(price_details, skus) : [];
}

/** What stands on every image with words. Nobody could read a long text there. */
export function shownNote({ quantity_mode, quantity_text = '' }: ImagePromptSettings): string[] {
  return quantity_mode === '指定文字' && fitsImage(quantity_text) ? [quantity_text] : [];
}
