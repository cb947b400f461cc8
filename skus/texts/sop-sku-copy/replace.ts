/*
 * Replaces a text anywhere in the SKUs' texts and saves the draft at once, without a preview.
 * `caller.replaces` decides whether the originals may change along with it or have to survive
 * whole. All rows are worked out and checked first, so a refusal there leaves the saved draft
 * alone. Then the rules and the record of replaced originals are derived from the states before
 * and after, and `saveTexts` stores them with the texts.
 */
import type { Payload } from '../../../contract/commands/index.ts';
import { firstValues, originalValues } from '../../../contract/skus/original-texts.ts';
import { skuLabel } from '../../../contract/skus/shown-name.ts';
import { DIMENSIONS, report, values } from '../../../contract/skus/sop-sku-limits.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { CopiedDraft, CopiedProduct, Replacement, SkuCopyCaller } from './index.ts';
import { factConflictWarnings, withWords } from './misleading-words.ts';
import { isAddition, isPhrase, rowsOf, rulesAfter } from './prefix-and-suffix.ts';
import { refuseSameTexts } from './same-texts.ts';
import { differentTexts, otherTexts, saveTexts } from './save-in-draft.ts';
import { followDraft } from './typed-originals.ts';
import { wordsBeside } from './unproven-words.ts';

export async function replaceTexts<D extends CopiedDraft>(
  caller: SkuCopyCaller<D>,
  job: CopiedProduct,
  draft: D,
  request: Payload,
): Promise<Replacement<D>> {
  const { preparation } = job;
  const { form } = draft;
  const { replaces } = caller;
  const { scope, sku_ids = [], search, replacement } = request;
  if (scope !== 'all' && scope !== 'selected') throw refuse('替换范围无效');
  if (typeof search !== 'string' || typeof replacement !== 'string')
    throw refuse('营销文案替换文字必须为字符串');
  if (search === '') throw refuse('替换原文不能为空');
  if (!isPhrase(search) || !isAddition(replacement)) throw refuse('营销文案替换文字格式错误');

  followDraft(job, draft);
  // A clone, because originals are edited below while the recorded ones are still needed for
  // `before`.
  const originals = structuredClone(originalValues(preparation, form));
  const rows = values(form);
  // A SKU with hits in both texts counts once here, while `replacement_count` adds up every
  // occurrence.
  const hit = new Set<string>();
  let replacement_count = 0;
  for (const row of scope === 'all' ? rows : rowsOf(rows, { sku_ids })) {
    for (const dimension of DIMENSIONS) {
      // Without a recorded original, the row stands for itself, so its whole text counts as the
      // original.
      const original = originals[row.id] ?? row;
      const found = row[dimension].split(search).length - 1;
      const places = row[dimension].split(original[dimension]).length - 1;
      // When originals can be replaced, the seller may have typed something into one.
      const unclear = replaces === 'originals' ? found > 0 && places > 1 : places !== 1;
      // If originals must stay, each has to occur exactly once, even in a text without a hit. If
      // they may change, only a hit in a text that repeats its original is refused. Empty
      // originals are exempt, as splitting by an empty string counts characters.
      if (original[dimension] && unclear)
        throw refuse(`“${skuLabel(row)}”与原规格“${original[dimension]}”对不上，请先恢复原规格`);
      if (found === 0) continue;
      replacement_count += found;
      hit.add(row.id);
      const text = row[dimension].replaceAll(search, () => replacement);
      // Needs the old text, so `row[dimension]` is set only afterwards. If nothing would be left
      // of the original, or it was empty before, the whole new text becomes the original.
      if (replaces === 'originals')
        original[dimension] =
          replaceInOriginal(row[dimension], original[dimension], search, replacement) || text;
      else if (original[dimension] && wordsBeside(original[dimension], text) === undefined)
        throw refuse(`“${text}”没有完整保留原规格“${original[dimension]}”，请只替换原规格以外的文字`);
      row[dimension] = text;
    }
  }
  if (hit.size === 0)
    return { updated: draft, hit_sku_count: 0, replacement_count, fact_conflict_warnings: [] };
  // Checks all rows, not just the selected ones, because a changed SKU can become equal to one
  // outside the selection.
  refuseSameTexts(rows);
  if (!report(form, rows).can_apply)
    throw refuse('最终规格超出用户暂定/适用来源规则，或包含已知禁止项；未应用，保留原规格事实');

  const { sku_copy } = preparation;
  const before = { rows: values(form), originals: originalValues(preparation, form) };
  const inWords = (words: string) => words.replaceAll(search, () => replacement);
  const rules = rulesAfter(sku_copy?.rules ?? [], before, { rows, originals }, inWords);
  // Entries of removed SKUs stay, and those of present ones are worked out afresh against the
  // first texts. With “红色” first and “大红色” now, “红色” is kept; once the original is “红色” again, the
  // entry disappears.
  const replaced = {
    ...otherTexts(sku_copy?.replaced, form),
    ...differentTexts(Object.values(firstValues(preparation, form)), Object.values(originals)),
  };
  const updated = await saveTexts(caller, job, draft, {
    rules,
    originals,
    suggested: rows,
    claims: [],
    replaced,
  });
  // Reached only when the save has succeeded and the texts read back were the same.
  caller.changed(job, updated);
  return {
    updated,
    hit_sku_count: hit.size,
    replacement_count,
    fact_conflict_warnings: factConflictWarnings(rows, originals),
  };
}

/** The original after a replacement in the whole text. What was replaced across its edge belongs to it from now on. */
function replaceInOriginal(text: string, original: string, search: string, replacement: string): string {
  let start = text.indexOf(original);
  const replaced = (part: string) => part.replaceAll(search, () => replacement);
  // The seller has typed something between.
  if (start < 0) return replaced(original);
  // The original's range grows over any match that crosses its edge. In “大红色款” with the original
  // “红色”, it is 1 to 3; a search for “色款” matches 2 to 4, so the end moves to 4. Replaced by “蓝款”,
  // the original becomes “红蓝款”.
  let end = start + original.length;
  // Steps over whole matches, as `replaceAll` does. An empty search would never end, which
  // `replaceTexts` rules out.
  for (let at = text.indexOf(search); at >= 0; at = text.indexOf(search, at + search.length)) {
    const past = at + search.length;
    if (at < start && past > start) start = at;
    if (at < end && past > end) end = past;
  }
  // No match crosses an edge any more, so replacing in the three slices gives the same text as
  // replacing in the whole.
  const kept = replaced(text.slice(start, end));
  // Refuses a replacement beside the original that changes what it says.
  withWords(replaced(text.slice(0, start)), kept, replaced(text.slice(end)));
  return kept;
}
