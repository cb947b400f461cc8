import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import { fitsImage } from '../../design/sop-image-director/readable-lines.ts';
import { pricesIn, type ToldPrice } from './prices.ts';
import type { ToldProduct } from './told-product.ts';
import type { PhotographedSubject } from './unplanned.ts';

/** What the seller wants on the images beside the planned texts. A first main image without a word stays so when others have some. */
export function withExtras(
  kind: 'main' | 'detail',
  subjects: PhotographedSubject[],
  { name }: ToldProduct,
  settings: ImagePromptSettings,
  prices: ToldPrice[],
): PhotographedSubject[] {
  const own = subjects.map(subject => {
    const words = subject.words.filter(word => word !== name);
    // A headline alone says nothing.
    return { ...subject, words: words.join() === subject.title ? [] : words };
  });
  const introducing = (kind === 'main' && own.find(({ words }) => words.length > 0)) || own[0];
  const hasWords = own.some(({ words }) => words.length > 0);
  const note = shownNote(settings);
  return own.map(subject => {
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
