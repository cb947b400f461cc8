/*
 * Turns the SKUs read from a page into warnings for the seller, one per kind of gap, and leaves
 * out those that count nothing.
 */
import type { DraftSku } from '../../contract/listings/drafts.ts';
import { repeatedSkus } from '../../contract/readiness/skus.ts';
import type { SpecNames } from './taken-from-page.ts';

export function skuWarnings(skus: DraftSku[], { others: [second, ...more] }: SpecNames): string[] {
  if (skus.length === 0) return ['没有读到SKU，请自己填写。'];
  const unpriced = skus.filter(({ price }) => price === null).length;
  // A lone SKU needs no text to tell it from others, so missing texts count only from two SKUs on.
  const unnamed = skus.length > 1 ? skus.filter(({ value1 }) => !value1).length : 0;
  const repeated = repeatedSkus(skus).length;
  const offSale = skus.filter(({ stock }) => stock === 0).length;
  return [
    ...(unpriced > 0 ? [`${unpriced} 个SKU没有读到价格。`] : []),
    ...(offSale > 0 ? [`${offSale} 个SKU已停售，库存会填为 0。上架前请补库存或移除。`] : []),
    ...(more.length > 0 ? [`“${more.join('”、“')}”已并入规格“${second}”。`] : []),
    ...(unnamed > 0 ? [`${unnamed} 个SKU没有读到规格文字。`] : []),
    ...(repeated > 0 ? [`${repeated} 个SKU的规格与其他SKU相同。`] : []),
  ];
}
