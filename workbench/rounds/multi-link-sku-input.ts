/*
 * Turns a confirmed product and its draft into a frozen SKU input with digests, and tries words on
 * it without changing the product. Both ways start with the same capture, so a product that can't
 * be captured is refused before the words are read. The preview then works on a clone of the
 * preparation, and its provenance refers to the captured input.
 */
import type { Draft, DraftSku } from '../../contract/listings/drafts.ts';
import { isRecord } from '../../contract/payload.ts';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import { frozenSku, type SkuInput, type SkuRulesPreview } from '../../contract/rounds/frozen-source.ts';
import { statesFact } from '../../contract/skus/sop-sku-limits.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { frozen } from '../../platform/frozen.ts';
import { refuse } from '../../platform/refusal.ts';
import { withDigests } from '../../platform/source-digests.ts';
import { previewTexts } from '../../skus/texts/sop-sku-copy/preview.ts';
import { readConfirmed } from './confirmed-product.ts';
import { provenanceOf, readMode, UNPROVEN_WORDS, type WordsRule } from './sku-preview-provenance.ts';

/** Takes the SKUs of a prepared product with the prices, stocks and images that no text can change. */
export function capture(job: ListingJob, draft: Draft): SkuInput {
  const { origin, facts, fact_sources, skus, sku_copy } = readConfirmed(job, draft, 'SKU');
  requirePrices(skus);
  const { spec1 = '', spec2 = '', sku_text_rules = null } = draft.form;
  const input = withDigests({
    contract: 'sku-input-v2' as const,
    ...origin,
    specs: [spec1, spec2],
    sku_text_rules,
    facts,
    fact_sources: fact_sources.map(({ source, ...fact }) => fact),
    adopted_sku_copy: sku_copy,
    skus: skus.map(frozenSku),
  });
  // What gets frozen is a clone, so neither the freezing nor a later change of the job or draft
  // reaches across to the other side.
  return frozen(structuredClone(input));
}

/** The SKU texts with some words around them. Neither the product nor its draft changes, and nothing is sent. */
export function previewPrefixSuffix(job: ListingJob, draft: Draft, rules: unknown): SkuRulesPreview {
  const source = capture(job, draft);
  const request = { rules: readWords(rules) };
  // The preview gets its own preparation to write to, which is dropped when the method returns. A
  // job without one starts from an empty record.
  const copy = { preparation: structuredClone(job.preparation ?? {}) };
  const preview = previewTexts({ hash: canonicalDigest }, copy, draft, request);
  const { rows, claims, length_check, warnings, repairs } = preview;
  const provenance = provenanceOf(source, preview.rules as WordsRule[], rows);
  return frozen({ rows, claims, length_check, warnings, repairs, provenance });
}

function requirePrices(skus: DraftSku[]): void {
  const fields = ['price', 'stock', 'image'] satisfies (keyof DraftSku)[];
  // Only undefined counts as missing: a price of null is a record that no price was given, and it
  // passes. The message counts from 1, so index 0 is reported as 第1个SKU.
  const unpriced = skus.findIndex(sku => fields.some(field => sku[field] === undefined));
  if (unpriced >= 0) throw refuse(`第${unpriced + 1}个SKU缺少价格、库存或图片记录，请在商品填写页核对`);
}

function readWords(rules: unknown): unknown[] {
  if (!Array.isArray(rules) || rules.length === 0 || rules.length > 2)
    throw refuse('请选择规格一或规格二文案');
  return rules.map(rule => {
    const { prefix, suffix, ...others } = isRecord(rule) ? rule : {};
    const mode = readMode(others.mode);
    // Text on the side that the mode doesn't use is dropped, not refused: mode prefix with 耐用 and
    // 款 leaves 耐用 and an empty suffix. Anything but a string becomes empty too.
    const words = (text: unknown, unused: string) =>
      mode !== unused && typeof text === 'string' ? text : '';
    const added = { prefix: words(prefix, 'suffix'), suffix: words(suffix, 'prefix') };
    // Both sides are checked as one text, because two harmless halves can state a fact together.
    if (statesFact(added.prefix + added.suffix)) throw refuse(UNPROVEN_WORDS);
    return { ...others, mode, ...added };
  });
}
