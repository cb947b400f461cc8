/*
 * Records how previewed SKU texts came from a source and its rules, and checks the mode of such a
 * rule. provenanceOf walks the SKUs of the source, not the result rows, so the record keeps the
 * source's order and leaves out rows with unknown ids.
 */
import type { SkuInput, SkuPreviewProvenance } from '../../contract/rounds/frozen-source.ts';
import type { SkuCopyRow, SkuCopyRule, WordsPosition } from '../../contract/skus/texts.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { isFor } from '../../skus/texts/sop-sku-copy/prefix-and-suffix.ts';

/** A rule that says where its words stand. */
export interface WordsRule extends SkuCopyRule {
  mode: WordsPosition;
}

export const UNPROVEN_WORDS = 'SKU文案规则包含未证实规格事实';

/**
 * Typed as unknown so that includes() takes unchecked input, while satisfies still checks the
 * entries.
 */
const MODES: readonly unknown[] = ['prefix', 'suffix', 'both'] satisfies WordsPosition[];

/**
 * Only undefined falls back to 'both'; null or an empty text is refused.
 */
export function readMode(mode: unknown = 'both'): WordsPosition {
  if (!MODES.includes(mode)) throw refuse('SKU文案模式无效');
  return mode as WordsPosition;
}

/** What SKU texts were made from, and that nothing but the texts has changed. */
export function provenanceOf(
  source: SkuInput,
  rules: WordsRule[],
  rows: readonly SkuCopyRow[],
): SkuPreviewProvenance {
  const results = new Map(rows.map(row => [row.id, row]));
  return {
    contract: 'sku-rules-preview-v1',
    source_digest: source.snapshot_digest,
    source_revision: source.preparation_revision,
    facts_digest: source.facts_digest,
    sku_digest: source.sku_digest,
    rules_digest: canonicalDigest(rules),
    first_failure_point: null,
    rules,
    rows: source.skus.map(sku => {
      // Whatever isn't the id or a text lands in hard_fields, including fields added to the SKU
      // later.
      const { id, value1, value2, ...hard_fields } = sku;
      // A SKU without a row keeps its own texts, so its original and result are equal.
      const result = results.get(id) ?? sku;
      return {
        id,
        hard_fields,
        original: { value1, value2 },
        result: { value1: result.value1, value2: result.value2 },
        operations: rules
          .filter(rule => isFor(rule, sku))
          .map(({ dimension, mode, prefix, suffix }) => ({ dimension, mode, prefix, suffix })),
      };
    }),
  };
}
