/*
 * Tries prefixes and suffixes on a frozen SKU input and returns the new texts with their claims,
 * length check and provenance. The source is checked against its contract and digests before
 * anything else, since all later steps rely on its shape. The rules are then read strictly and
 * applied to rows built from the source, and a result with repeated spec combinations is refused.
 * Lengths are measured by a form that is put together from the source and the store rules.
 */
import type { DraftForm } from '../../contract/listings/drafts.ts';
import { isRecord } from '../../contract/payload.ts';
import type { SkuInput, SkuPreviewRequest, SkuRulesPreview } from '../../contract/rounds/frozen-source.ts';
import {
  DIMENSIONS,
  report,
  type SkuTextLimit,
  type SkuTextRules,
  scope,
  statesFact,
} from '../../contract/skus/sop-sku-limits.ts';
import type { SkuCopyRow, SkuDimension } from '../../contract/skus/texts.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { isUnchanged } from '../../platform/source-digests.ts';
import { claimsOf } from '../../skus/texts/sop-sku-copy/claims.ts';
import {
  applyPrefixSuffixRows,
  isConditions,
  isPhrase,
  readRules,
} from '../../skus/texts/sop-sku-copy/prefix-and-suffix.ts';
import { PREVIEW_WARNINGS } from '../../skus/texts/sop-sku-copy/preview.ts';
import { repeatedTexts } from '../../skus/texts/sop-sku-copy/same-texts.ts';
import { provenanceOf, readMode, UNPROVEN_WORDS, type WordsRule } from './sku-preview-provenance.ts';

const USUAL_CONDITIONS = '适用于本款当前所选SKU，无附加条件';
/**
 * These keys must exist on a SKU, whatever their value: a price of null passes, a missing price
 * doesn't.
 */
const HARD_FIELDS = ['code', 'source_sku_code', 'price', 'stock', 'image'];

/** The SKU texts of a frozen source with some words around them. Nothing but the source is read. */
export function preview(
  source: SkuInput,
  { operations, store_rules }: Pick<SkuPreviewRequest, 'operations' | 'store_rules'>,
): SkuRulesPreview {
  requireIntact(source);
  const rules = readWords(operations, source);
  // The rows are new objects that the next step changes in place. Their before fields keep the
  // texts from the source.
  const rows = source.skus.map(({ id, value1, value2 }): SkuCopyRow => {
    return { id, value1, value2, before1: value1, before2: value2 };
  });
  const originals = Object.fromEntries(source.skus.map(sku => [sku.id, sku]));
  applyPrefixSuffixRows(rows, originals, rules);
  // Can only be checked after the words are in: 红 with the prefix 大 may meet a 大红 that was there
  // before.
  if (repeatedTexts(rows)) throw refuse('应用后SKU规格组合重复，请调整文案');
  // The source's own rules step in only when no store rules are given. An empty record counts as
  // given and leads to a form without limits.
  const form = formFor(source, store_rules ?? source.sku_text_rules);
  return {
    rows,
    claims: claimsIn(rules, source),
    length_check: report(form, rows),
    warnings: [...PREVIEW_WARNINGS],
    repairs: [],
    provenance: provenanceOf(source, rules, rows),
  };
}

function requireIntact(source: SkuInput): void {
  if (!isRecord(source) || source.contract !== 'sku-input-v2' || source.adopted_state !== 'adopted')
    throw refuse('SKU来源契约或确认状态无效');
  const { skus, facts, category, specs } = source;
  // The order matters: the list check comes first, so a value that isn't a list ends the test
  // before map is called on it. A SKU that is null gets through the count of ids and fails as no
  // record.
  const isComplete =
    [skus, facts, category, specs].every(list => Array.isArray(list) && list.length > 0) &&
    new Set(skus.map(sku => sku?.id)).size === skus.length &&
    skus.every(
      sku =>
        isRecord(sku) &&
        HARD_FIELDS.every(key => Object.hasOwn(sku, key)) &&
        DIMENSIONS.every(dimension => typeof sku[dimension] === 'string'),
    );
  if (!isComplete) throw refuse('SKU来源内容不完整');
  if (!isUnchanged(source)) throw refuse('SKU来源摘要无效');
}

function readWords(operations: unknown, { skus, specs }: SkuInput): WordsRule[] {
  if (!Array.isArray(operations) || operations.length === 0) throw refuse('缺少前后缀预览规则');
  const all = skus.map(({ id }) => id);
  // Words on the side that the mode excludes are refused here, not dropped as when a product is
  // previewed directly.
  const rules = operations.map(operation => {
    const { sku_id, ...rule } = isRecord(operation) ? operation : {};
    const [prefix, suffix] = [rule.prefix, rule.suffix].map(text => (typeof text === 'string' ? text : ''));
    const mode = readMode(rule.mode);
    const conditions = rule.conditions ?? '';
    const words = `${prefix}${suffix}`;
    const isMisplaced = (mode === 'prefix' && suffix) || (mode === 'suffix' && prefix);
    if (isMisplaced || ![prefix, suffix].every(isPhrase) || statesFact(words) || !isConditions(conditions))
      throw refuse(UNPROVEN_WORDS);
    if (rule.dimension === 'value2' && words && !specs[1]) throw refuse('无第二规格时不能添加第二维文案');
    // A list of ids goes before a single id, and without either the rule covers all SKUs. An empty
    // list isn't taken for all: it is refused below, as are repeated and unknown ids.
    const sku_ids = rule.sku_ids ?? (sku_id ? [sku_id] : all);
    const isScope =
      Array.isArray(sku_ids) &&
      sku_ids.length > 0 &&
      new Set(sku_ids).size === sku_ids.length &&
      sku_ids.every(id => all.includes(id));
    if (!isScope) throw refuse('SKU文案范围无效');
    return { ...rule, mode, conditions, prefix, suffix, sku_ids };
  });
  // The remaining rules are left to readRules, such as refusing the dimension price or a second
  // rule for the same dimension.
  return readRules(rules) as WordsRule[];
}

/** The words that somebody has to answer for, each of them once. */
function claimsIn(rules: WordsRule[], { snapshot_digest }: SkuInput): SkuRulesPreview['claims'] {
  const claims = rules.flatMap(({ prefix, suffix, conditions, sku_ids }) => {
    const added = [prefix, suffix].map(text => ({ text, conditions: conditions || USUAL_CONDITIONS }));
    // The scope binds the words to this source and these SKUs. The preparation passed on is empty,
    // so confirmations kept with a product play no part.
    const scope = canonicalDigest({ source: snapshot_digest, sku_ids });
    return claimsOf(added, { preparation: {}, scope, hash: canonicalDigest });
  });
  // Claims with the same key collapse into one, which stands where the first stood and has the
  // content of the last.
  return [...new Map(claims.map(claim => [claim.key, claim])).values()];
}

/** The form by which texts are measured. They have to fit in each of the stores. */
function formFor(source: SkuInput, known: SkuPreviewRequest['store_rules']): DraftForm {
  const [category1, category2, category3] = source.category;
  const [spec1, spec2] = source.specs;
  const form: DraftForm = { category1, category2, category3, spec1, spec2 };
  // A single set of rules and a record of sets by store both become a list, and entries without
  // limits drop out.
  const rules = (isRules(known) ? [known] : Object.values(known ?? {})).filter(isRules);
  const [first] = rules;
  const value1 = strictest(rules, 'value1');
  // Without a limit for value1 the form carries no rules at all, even if some store limits value2.
  if (!first || !value1) return form;
  const limits = { value1, value2: strictest(rules, 'value2') };
  // The result mixes stores: limits of 30 and 12 in one and 20 alone in the other give 20 and 12.
  // The remaining fields come from the first set, while the scope is made from the source's
  // category and specs.
  return { ...form, sku_text_rules: { ...first, scope: scope(form), limits } };
}

function isRules(value: unknown): value is SkuTextRules {
  return isRecord(value) && isRecord(value.limits);
}

function strictest(rules: SkuTextRules[], dimension: SkuDimension): SkuTextLimit | null {
  // Stores without a limit for this dimension add nothing to the list. If none has one, the result
  // is null, and of equal limits the first is taken.
  const limits = rules.flatMap(rule => rule.limits[dimension] ?? []);
  return limits.toSorted((a, b) => a.max - b.max)[0] ?? null;
}
