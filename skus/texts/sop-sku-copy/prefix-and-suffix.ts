import { EMOJI } from '../../../contract/listings/emoji-and-length.ts';
import { isRecord } from '../../../contract/payload.ts';
import type { OriginalValues, SkuCopyRule, SkuDimension, SkuValues } from '../../../contract/skus/texts.ts';
import { refuse } from '../../../platform/refusal.ts';
import { withWords } from './misleading-words.ts';

const MOST_RULES = 2;
/** In UTF-16 units. */
const LONGEST_ADDITION = 80;
const LONGEST_CONDITIONS = 1000;

interface WordedTexts {
  rows: readonly SkuValues[];
  originals: OriginalValues;
}

/** Line breaks and other characters that a SKU's text can't have. */
export const CONTROL_CHARACTER = /\p{Cc}/u;

/** The rules of a request: one for each of a SKU's texts. */
export function readRules(rules: unknown): SkuCopyRule[] {
  if (!Array.isArray(rules) || rules.length > MOST_RULES) throw refuse('每次最多设置两条规格文案规则');
  const read = rules.map(readRule);
  if (new Set(read.map(({ dimension }) => dimension)).size < read.length)
    throw refuse('每个规格只能设置一条文案规则');
  return read;
}

/**
 * Puts the words of each rule around the original texts. Changes the given rows, and returns them. `originals` has an
 * entry for each row.
 */
export function applyPrefixSuffixRows<Row extends SkuValues>(
  rows: Row[],
  originals: Record<string, Pick<SkuValues, SkuDimension>>,
  rules: readonly unknown[],
): Row[] {
  for (const rule of rules) {
    const { dimension, prefix, suffix, ...scope } = readRule(rule);
    for (const row of rowsOf(rows, scope)) {
      const original = originals[row.id]?.[dimension] ?? '';
      if (!original && (prefix || suffix)) throw refuse('空规格维度不能添加文案');
      row[dimension] = withWords(prefix, original, suffix);
    }
  }
  return rows;
}

/** The rows that a rule names, or all of them. */
export function rowsOf<Row extends SkuValues>(
  rows: Row[],
  { sku_ids, sku_id }: { sku_ids?: unknown; sku_id?: unknown },
): Row[] {
  const ids = sku_ids === undefined && sku_id ? [sku_id] : sku_ids;
  if (ids === undefined) return rows;
  const chosen = rows.filter(({ id }) => Array.isArray(ids) && ids.includes(id));
  if (chosen.length === 0 || !Array.isArray(ids) || chosen.length !== ids.length)
    throw refuse('所选SKU范围已变化，请重新选择');
  return chosen;
}

/**
 * The rules after a replacement in the texts that they have made: with its words, or only for the SKUs that still have
 * the earlier ones. Otherwise the next preview would bring the earlier words back.
 */
export function rulesAfter(
  rules: readonly SkuCopyRule[],
  before: WordedTexts,
  now: WordedTexts,
  replaced: (words: string) => string,
): SkuCopyRule[] {
  return rules.flatMap((rule): SkuCopyRule | [] => {
    const worded = idsWith(rule, before);
    const changed: SkuCopyRule = { ...rule, prefix: replaced(rule.prefix), suffix: replaced(rule.suffix) };
    const next = [rule, changed].find(rule => {
      const still = idsWith(rule, now);
      return worded.every(id => still.includes(id));
    });
    if (next) return next;
    const { sku_id, ...words } = rule;
    const sku_ids = idsWith(rule, now);
    return sku_ids.length > 0 ? { ...words, sku_ids } : [];
  });
}

/** Whether a rule is for this SKU, or for all of them. */
export function isFor({ sku_id, sku_ids }: SkuCopyRule, { id }: SkuValues): boolean {
  return (sku_ids ?? [sku_id || id]).includes(id);
}

/** The SKUs whose text consists of the rule's words and the original. */
function idsWith(rule: SkuCopyRule, { rows, originals }: WordedTexts): string[] {
  const { dimension, prefix, suffix } = rule;
  const worded = rows.filter(
    row => isFor(rule, row) && row[dimension] === `${prefix}${originals[row.id]?.[dimension]}${suffix}`,
  );
  return worded.map(({ id }) => id);
}

export function isDimension(value: unknown): value is SkuDimension {
  return value === 'value1' || value === 'value2';
}

/** Whether a text can be a part of a SKU's text. */
export function isPhrase(text: unknown): text is string {
  return typeof text === 'string' && text.length <= LONGEST_ADDITION && !CONTROL_CHARACTER.test(text);
}

/** Whether stores take a text as a part of a SKU's text. */
export function isAddition(text: unknown): text is string {
  return isPhrase(text) && !EMOJI.test(text);
}

export function isConditions(text: unknown): text is string {
  return typeof text === 'string' && text.length <= LONGEST_CONDITIONS;
}

function readRule(rule: unknown): SkuCopyRule {
  const { dimension, prefix, suffix, conditions } = isRecord(rule) ? rule : {};
  if (!isDimension(dimension) || !isAddition(prefix) || !isAddition(suffix) || !isConditions(conditions))
    throw refuse('规格文案格式错误');
  return { ...structuredClone(rule as object), dimension, prefix, suffix, conditions };
}
