/*
 * Refuses a set of SKU texts in which two SKUs couldn't be told apart, naming the first one that
 * repeats an earlier pair.
 */
import { skuLabel } from '../../../contract/skus/shown-name.ts';
import type { SkuValues } from '../../../contract/skus/texts.ts';
import { refuse } from '../../../platform/refusal.ts';

export function refuseSameTexts(rows: readonly SkuValues[]): void {
  const row = repeatedTexts(rows);
  if (row) throw refuse(`有两个SKU都会变成“${skuLabel(row)}”，请保留能区分它们的文字`);
}

/** A SKU with the same two texts as one before it. */
export function repeatedTexts(rows: readonly SkuValues[]): SkuValues | undefined {
  const seen = new Set<string>();
  return rows.find(({ value1, value2 }) => {
    // JSON keeps the border between the texts: “ab”, “c” differs from “a”, “bc”.
    const texts = JSON.stringify([value1, value2]);
    if (seen.has(texts)) return true;
    seen.add(texts);
    return false;
  });
}
