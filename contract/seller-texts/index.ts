import { NOT_CLICKABLE } from '../recognized-messages.ts';
import { IMAGE_CHANNELS } from './image-channels.ts';
import { IMAGE_MAKING } from './image-making.ts';
import { IMAGE_PROMPTS } from './image-prompts.ts';
import { LISTING_TEXTS } from './listing-texts.ts';
import { OFFERS } from './offers.ts';
import { ONE_CLICK_IMAGES } from './one-click-images.ts';
import { PHOTOS } from './photos.ts';
import { PLANNED_IMAGES } from './planned-images.ts';
import { PRODUCT_PAGES } from './product-pages.ts';
import { PRODUCTS } from './products-and-plans.ts';
import { PROGRAM } from './program.ts';
import { SKUS } from './skus.ts';
import { STORES } from './stores-and-categories.ts';

/**
 * What the seller reads, and the refusals that it stands for: other programs know those in their own words. “…” is any text up to
 * the next “。”, “；” or “：”. What a refusal names after a colon stays, unless “…” covers it.
 */
export type SellerText = [shown: string, ...fixed: string[]];

export const SELLER_TEXTS: SellerText[] = [
  ...PROGRAM,
  ...STORES,
  ...PRODUCTS,
  ...LISTING_TEXTS,
  ...SKUS,
  ...PHOTOS,
  ...PLANNED_IMAGES,
  ...IMAGE_MAKING,
  ...IMAGE_CHANNELS,
  ...ONE_CLICK_IMAGES,
  ...IMAGE_PROMPTS,
  ...PRODUCT_PAGES,
  ...OFFERS,
];

const FIXED = SELLER_TEXTS.flatMap(([shown, ...fixed]) => fixed.map(text => ({ text, shown })))
  // One can be the beginning of another.
  .toSorted((a, b) => b.text.length - a.text.length);
const ANY_FIXED = new RegExp(
  `(?<=^|[。；：\\n])(?:${FIXED.map(({ text }) => `(${patternOf(text)})`).join('|')})(?=$|[。；：“\\n])`,
  'g',
);

function patternOf(text: string): string {
  return text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&').replaceAll('…', '[^。；：\\n]*');
}

/** A refusal as the seller reads it. It may stand among others, or behind what was refused. */
export function sellerText(message: string): string {
  const [action, measured] = message.split(NOT_CLICKABLE);
  if (measured) return `${action}没有成功。请在商品窗口关掉挡住它的内容，再读取一次`;
  return message.replace(ANY_FIXED, (found, ...groups) => FIXED[groups.indexOf(found)]?.shown ?? found);
}
