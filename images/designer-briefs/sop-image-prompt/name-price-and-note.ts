import type { ImagePromptSettings } from '../../../contract/images/image-prompt-form.ts';
import { factPieces } from '../../../contract/products/fact-pieces.ts';
import { fitsImage } from '../../design/sop-image-director/readable-lines.ts';
import type { ToldProduct } from './facts-for-designers.ts';
import { photosNamedIn, unnamedPhotos } from './main-and-named-photos.ts';
import type { Subject } from './picture-descriptions.ts';
import { priceWithNames, type ToldPrice } from './price-of-each-sku.ts';
import { type Brief, DICTATED, type PlacedWish } from './sort-typed-wishes.ts';

/** "第一张要有一大串红的", but not "第三张图字写大一点". */
const SHOWN = /(?:要有|带上|加上|露出|看得?[到见]|拍|画)(?!.*[字价])/;
const PRICED = /^[^别不勿]*价[^别不勿]*$/;
const UNPRICED = /[别不勿].*价|价.*[别不勿]/;

/** What the seller wants on the images beside the planned texts. */
export function withExtras(
  kind: 'main' | 'detail',
  subjects: Subject[],
  { name, photos }: ToldProduct,
  brief: Brief,
  prices: ToldPrice[],
): Subject[] {
  const hasWords = subjects.some(({ words }) => words.length > 0);
  const note = shownNote(brief);
  // The first main image stays without a word as long as others have some.
  const telling = kind === 'main' ? subjects.findIndex(({ words }) => words.length > 0) : -1;
  const introducing = Math.max(0, telling);
  // The last image is the last one that is described.
  const wished = brief.placed
    .filter(wish => wish.kind === kind)
    .map(wish => ({ ...wish, index: Math.min(wish.index, subjects.length - 1) }));
  const wanted = wished.find(({ text }) => PRICED.test(text));
  // Not on the first main image means not on the first one of the others, either.
  const isBarred = brief.placed.some(({ text, index }) => UNPRICED.test(text) && index === introducing);
  const priced = wanted?.index ?? introducing + (isBarred ? 1 : 0);
  // One that is only for some SKUs means nothing on an image of all, unless the seller wants it there.
  const isClear = wanted || brief.sku_count === 0 || prices.every(({ skus }) => skus.length === 0);
  const isComplete = (words: string[]) =>
    (hasWords && words.length === 0) || words.some(word => word.includes(String(note)));
  return subjects.map((subject, index) => {
    const shown = index === priced && isClear ? prices.map(priceWithNames) : [];
    const placed = wished.filter(wish => wish.index === index);
    const dictated = placed.flatMap(({ text }) => factPieces(DICTATED.exec(text)?.[1]));
    const words = [
      ...(index === introducing && brief.show_name === '是' ? [name] : []),
      ...subject.words.filter(word => !shown.some(price => price.startsWith(`${word} `))),
      ...shown,
      ...dictated.filter(word => !subject.words.includes(word)),
    ];
    return {
      ...subject,
      words: isComplete(words) ? words : [...words, ...note],
      photos: [...new Set([...subject.photos, ...placed.flatMap(wish => photosFor(wish, photos))])],
      wishes: placed.map(({ text }) => text),
    };
  });
}

function photosFor({ text }: PlacedWish, photos: ToldProduct['photos']): ToldProduct['photos'] {
  const named = photosNamedIn(text, photos);
  const isOpen = named.length === 0 && SHOWN.test(text);
  return isOpen ? unnamedPhotos(photos) : named;
}

/** What stands on every image with words. Nobody could read a long text there. */
export function shownNote({ quantity_mode, quantity_text = '' }: ImagePromptSettings): string[] {
  return quantity_mode === '指定文字' && fitsImage(quantity_text) ? [quantity_text] : [];
}
