import type { DraftForm } from '../../../contract/listings/drafts.ts';
import { report, type TextCheck, values } from '../../../contract/skus/sop-sku-limits.ts';
import type {
  OriginalValues,
  SkuCopyRule,
  SkuCopyRuleDraft,
  SkuDimension,
  SkuValues,
  WordsPosition,
} from '../../../contract/skus/texts.ts';

/** Words around SKU texts: which SKUs get them, and how long the texts become. */

export const DIMENSION_NAMES: Record<SkuDimension, string> = { value1: '规格一', value2: '规格二' };
export const POSITION_NAMES: Record<WordsPosition, string> = {
  prefix: '前缀',
  suffix: '后缀',
  both: '前缀和后缀',
};

/** Choices in place of a SKU's id. */
export const ALL = '';
export const TICKED = '__selected__';
export const SAVED = '__saved__';

/** What the texts depend on beside the words. */
export interface WordedProduct {
  form: DraftForm;
  originals: OriginalValues;
  /** Ids of the ticked SKUs. */
  selected: readonly string[];
}

/** Only the words that stand where they are wanted. */
export function atPosition<W extends { prefix?: string; suffix?: string }>(
  words: W,
  position: WordsPosition,
) {
  const { prefix = '', suffix = '' } = words;
  return {
    ...words,
    prefix: position === 'suffix' ? '' : prefix,
    suffix: position === 'prefix' ? '' : suffix,
  };
}

/** The rule as it is sent. SKUs that don't exist any more are left out. */
export function sentRule(
  { sku_id, sku_ids = [], ...words }: SkuCopyRuleDraft,
  { form, selected }: Pick<WordedProduct, 'form' | 'selected'>,
): SkuCopyRule {
  if (sku_id === ALL) return words;
  if (sku_id !== TICKED && sku_id !== SAVED) return { ...words, sku_id };
  const chosen = sku_id === TICKED ? selected : sku_ids;
  const present = values(form).map(({ id }) => id);
  return { ...words, sku_ids: present.filter(id => chosen.includes(id)) };
}

/** The SKUs that get the words, with their original texts. */
export function wordedSkus(rule: SkuCopyRuleDraft, product: WordedProduct): SkuValues[] {
  const { sku_id, sku_ids = sku_id ? [sku_id] : undefined } = sentRule(rule, product);
  return values(product.form)
    .filter(({ id }) => !sku_ids || sku_ids.includes(id))
    .map(row => product.originals[row.id] ?? row);
}

/** The text with the least room. */
export interface LongestText {
  used: number;
  max: number;
  /** Where the seller found the marketplace's own limit, when that is the stricter one. */
  evidence?: string;
  /** No text has a part that stores refuse. */
  allowed: boolean;
}

/** How long the SKUs' texts become with these words. Undefined when no SKU gets them. */
export function longestText(rule: SkuCopyRuleDraft, product: WordedProduct): LongestText | undefined {
  const { dimension, prefix, suffix } = rule;
  const rows = wordedSkus(rule, product).map(row => ({
    ...row,
    [dimension]: `${prefix}${row[dimension]}${suffix}`,
  }));
  const { checks } = report(product.form, rows);
  return longestOf(
    checks.filter(check => check.dimension === dimension),
    product.form,
  );
}

export function longestOf(
  checks: readonly TextCheck[],
  { sku_text_rules }: DraftForm,
): LongestText | undefined {
  const lengths = checks.flatMap(({ dimension, used, max, platform_used, platform_max }) => {
    const evidence = sku_text_rules?.limits[dimension]?.evidence;
    const own = { used, max };
    if (platform_used === null || platform_max === null) return [own];
    return [own, { used: platform_used, max: platform_max, evidence }];
  });
  const [longest] = lengths.toSorted((a, b) => a.max - a.used - (b.max - b.used));
  return longest && { ...longest, allowed: !checks.some(({ prohibited }) => prohibited) };
}
