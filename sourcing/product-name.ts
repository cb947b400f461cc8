import { attributeName } from '../contract/sourcing/brand-and-certificate.ts';
import type { OfferExtract } from '../contract/sourcing/offers.ts';
import { withoutNotes } from './spec-texts.ts';

/** Of a product's name, in characters. */
export const LONGEST_NAME = 60;

export const PRODUCT_NAME = /^(?:产品名|品名|商品名称?|产品名称)$/;

/** In titles, they say how the supplier sells. */
const SELLING_TERMS =
  /(?:源头)?(?:厂家|工厂(?=直|现货|批发))(?:直[销供发批营])?|现货|批发|货源|包邮|跨境|外贸|(?:支持)?(?:一件代发|定制logo|logo定制)/gi;

/** A name for the new product. */
export function initialName({ attributes, title }: Pick<OfferExtract, 'attributes' | 'title'>): string {
  const named = attributes.find(attribute => PRODUCT_NAME.test(attributeName(attribute)));
  const text = named?.value.trim() || (title ?? '');
  const name = withoutNotes(text)
    .replace(SELLING_TERMS, '')
    .replace(/【\s*】/g, '')
    .replace(/\s+/g, ' ')
    .trim();
  return shortened(name || (title ?? '').trim());
}

/** No character is cut in two. */
export function shortened(text: string): string {
  return text
    .slice(0, LONGEST_NAME)
    .replace(/[\ud800-\udbff]$/, '')
    .trim();
}
