import type { DraftForm } from '../../../contract/listings/drafts.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { tableValues } from '../../../contract/skus/original-texts.ts';
import { DIMENSIONS, values } from '../../../contract/skus/sop-sku-limits.ts';
import type { SkuDimension, SkuTexts, SkuValues } from '../../../contract/skus/texts.ts';
import type { CopiedDraft, CopiedProduct } from './index.ts';
import { isFor } from './prefix-and-suffix.ts';
import { recordLostSave } from './save-in-draft.ts';

/** Takes over what has happened to a draft since the last change: a save without an answer, and texts that were typed. */
export function followDraft(job: CopiedProduct, draft: CopiedDraft): void {
  recordLostSave(job, draft);
  followTypedTexts(job.preparation, draft.form);
}

/**
 * Without a source table, nothing stands behind a text but the draft. So what the seller has typed since the last change
 * is an original, too. Otherwise the next prefix would bring the earlier text back. The original of a SKU from a table
 * stays what the table says.
 */
function followTypedTexts(preparation: PreparationRecord, form: DraftForm): void {
  const { sku_copy } = preparation;
  if (!sku_copy) return;
  const { applied, rules } = sku_copy;
  const originals = new Map(Object.entries(sku_copy.originals));
  const originalOf = (row: SkuValues, dimension: SkuDimension): string => {
    const text = row[dimension];
    // A new SKU of the same colour has the same original as the others.
    const written = applied.find(({ id }) => id === row.id) ?? applied.find(one => one[dimension] === text);
    const original = written && originals.get(written.id);
    const known = original ? withoutWritten(text, written[dimension], original[dimension]) : text;
    if (known !== text || text === written?.[dimension]) return known;
    // The seller has typed the words as well, so that the text looks like the others.
    const rule = rules.find(rule => rule.dimension === dimension && isFor(rule, row));
    return rule ? withoutWords(text, rule.prefix, rule.suffix) : text;
  };
  const fromTable = tableValues(preparation, form);
  const rows = values(form).filter(({ id }) => !fromTable.has(id));
  const typed = rows.map(row => ({
    id: row.id,
    value1: originalOf(row, 'value1'),
    value2: originalOf(row, 'value2'),
  }));
  if (sku_copy.replaced) sku_copy.replaced = withoutTyped(sku_copy.replaced, [...originals.values()], typed);
  sku_copy.originals = { ...sku_copy.originals, ...Object.fromEntries(typed.map(row => [row.id, row])) };
  sku_copy.applied = [...applied.filter(({ id }) => !rows.some(row => row.id === id)), ...rows];
}

/** When the seller has typed an original anew, a restore doesn't bring back what it said before a replacement. */
function withoutTyped(
  replaced: SkuTexts,
  originalsBefore: readonly SkuValues[],
  originalsNow: readonly SkuValues[],
): SkuTexts {
  const entries = Object.entries(replaced).map(([id, texts]) => {
    const [before, after] = [originalsBefore, originalsNow].map(rows => rows.find(row => row.id === id));
    const isTyped = (dimension: SkuDimension) => before && after && before[dimension] !== after[dimension];
    const kept = DIMENSIONS.filter(dimension => dimension in texts && !isTyped(dimension));
    return [id, Object.fromEntries(kept.map(dimension => [dimension, texts[dimension]]))];
  });
  return Object.fromEntries(entries);
}

/** The text without the words that were written around the original, as far as they are still there. */
function withoutWritten(text: string, written: string, original: string): string {
  if (written && text.includes(written)) return text.replace(written, () => original);
  const [head = '', tail, ...more] = original ? written.split(original) : [];
  return tail === undefined || more.length > 0 ? text : withoutWords(text, head, tail);
}

function withoutWords(text: string, head: string, tail: string): string {
  const starts = text.startsWith(head);
  const ends = text.endsWith(tail);
  // A single character alone may belong to the new text. A word too many does less harm than a lost one.
  const isSure = (words: string) => words.length > 1 || (head !== '' && starts && tail !== '' && ends);
  const start = starts && isSure(head) ? head.length : 0;
  const end = text.length - (ends && isSure(tail) ? tail.length : 0);
  return text.slice(start, Math.max(start, end)) || text;
}
