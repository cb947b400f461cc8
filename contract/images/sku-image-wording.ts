import type { DraftSku } from '../listings/drafts.ts';
import { factText, skuValues } from '../products/confirmed-facts.ts';

/** A template's quantity without a unit: nobody has said one of what. Beside "10个装", it would even be wrong. */
const ONE_OF_ANYTHING = /^1装(?= |$)/;

/** What the image of a SKU says of it. */
export function skuImageText({ value1, value2 }: Pick<DraftSku, 'value1' | 'value2'>): string {
  const pack = factText(value2).replace(ONE_OF_ANYTHING, '');
  return skuValues({ value1, value2: pack }) || skuValues({ value1, value2 });
}

/**
 * How its source calls a SKU, as long as buyers choose it by the same words. Images that were planned earlier have this text,
 * and some of them are paid for.
 */
export function sourceText({ value1 = '', value2 = '', source_specification }: DraftSku): string | undefined {
  const text = factText(source_specification);
  return [value1, `${value1}${value2}`].includes(text) ? text : undefined;
}
