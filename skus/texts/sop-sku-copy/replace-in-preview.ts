/*
 * Changes words around the originals in the rows of a preview, while the originals themselves stay
 * untouched. For each chosen dimension, a text is cut at its original, the search runs in the
 * parts before and after it, and `withWords` joins them again unless the result would be misread.
 * Rows are changed in place, and a refusal can come after some have changed, so the caller passes
 * working copies. Only the added words are returned, for the claims.
 */
import type { Payload } from '../../../contract/commands/index.ts';
import { isRecord } from '../../../contract/payload.ts';
import type { OriginalValues, SkuCopyRow, SkuDimension } from '../../../contract/skus/texts.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { AddedWords } from './claims.ts';
import { withWords } from './misleading-words.ts';
import {
  CONTROL_CHARACTER,
  isAddition,
  isConditions,
  isDimension,
  isPhrase,
  rowsOf,
} from './prefix-and-suffix.ts';

/** As the `operation` of a preview request, it asks for a replacement in the words around the original texts. */
export const REPLACE = 'replace';

const PARTS: readonly unknown[] = ['prefix', 'suffix', 'both'];
const MOST_TARGETS = 2;

/** Replaces a text in the words before and after the originals. Returns the words that this adds. */
export function replaceAroundOriginals(
  rows: SkuCopyRow[],
  originals: OriginalValues,
  request: Payload,
): AddedWords[] {
  const { search, replacement, part, rules } = request;
  if (typeof search !== 'string' || typeof replacement !== 'string') throw refuse('请填写要替换的文字');
  if (search === '') throw refuse('请填写要查找的文字');
  if (!isPhrase(search) || !isAddition(replacement)) throw refuse('营销文案替换文字格式错误');
  if (!PARTS.includes(part)) throw refuse('请选择替换前缀、后缀或两者');
  if (!Array.isArray(rules) || rules.length === 0 || rules.length > MOST_TARGETS)
    throw refuse('请选择一个或两个要替换的规格');

  const added: AddedWords[] = [];
  const used = new Set<SkuDimension>();
  for (const target of rules) {
    // Whatever is left besides dimension and conditions selects the rows. A target that isn't a
    // record has no dimension and is refused below.
    const { dimension, conditions = '', ...scope } = isRecord(target) ? target : {};
    if (!isDimension(dimension) || used.has(dimension)) throw refuse('营销文案替换维度无效或重复');
    if (!isConditions(conditions) || CONTROL_CHARACTER.test(conditions))
      throw refuse('文案的适用条件过长，或含有换行');
    used.add(dimension);
    let changed = false;
    for (const row of rowsOf(rows, scope)) {
      const text = row[dimension];
      const original = originals[row.id]?.[dimension] ?? '';
      if (!text && !original) continue;
      // Exactly two pieces are wanted: “新款500ml送盖” with the original “500ml” gives “新款” and “送盖”.
      // One piece means that the original is gone, three that it occurs twice. A text with an
      // empty original gives none and is refused, too.
      const [head = '', tail, ...more] = original ? text.split(original) : [];
      if (tail === undefined) throw refuse(`“${text}”已不含原规格“${original}”，请先恢复原规格`);
      if (more.length > 0) throw refuse(`“${text}”重复了原规格“${original}”，请先恢复原规格`);
      // The replacement is passed as a function so that “$&” and the like are taken literally.
      const replaced = (words: string, inPart: boolean) =>
        inPart ? words.replaceAll(search, () => replacement) : words;
      row[dimension] = withWords(
        replaced(head, part !== 'suffix'),
        original,
        replaced(tail, part !== 'prefix'),
      );
      changed ||= row[dimension] !== text;
    }
    // One entry for a dimension, however many rows changed, and none if the search changed
    // nothing.
    if (changed) added.push({ text: replacement, conditions, confirmed: request.mode === REPLACE });
  }
  return added;
}
