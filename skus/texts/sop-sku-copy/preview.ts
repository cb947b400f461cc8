/*
 * Works out the texts that every SKU would get and saves nothing to the draft. It brings the
 * recorded originals up to date, lets the chosen way of writing change one set of rows in place,
 * and refuses rows that end up alike. The length report, the claims and the conflict warnings come
 * after that, so they describe the final texts. `applyPreview` later takes the stored result and
 * checks it against the draft.
 */
import { randomUUID } from 'node:crypto';
import type { Payload } from '../../../contract/commands/index.ts';
import { firstValues, originalValues } from '../../../contract/skus/original-texts.ts';
import { report, values } from '../../../contract/skus/sop-sku-limits.ts';
import type { SkuCopyPreview, SkuCopyRow } from '../../../contract/skus/texts.ts';
import { claimsOf, productScope } from './claims.ts';
import type { CopiedDraft, CopiedProduct, SkuCopyCaller } from './index.ts';
import { factConflictWarnings } from './misleading-words.ts';
import { applyPrefixSuffixRows, readRules } from './prefix-and-suffix.ts';
import { REPLACE, replaceAroundOriginals } from './replace-in-preview.ts';
import { refuseSameTexts } from './same-texts.ts';
import { followDraft } from './typed-originals.ts';
import { takePlannedRows } from './unproven-words.ts';

export const PREVIEW_WARNINGS: readonly string[] = ['请核对每条文案与实物相符；原规格文字保持不变'];

/**
 * Makes new texts for all SKUs: with words around the originals (`rules`), as they were planned (`rows`), without any
 * additions (`restore`), or with other words around the originals (`operation`).
 */
export function previewTexts(
  { hash }: Pick<SkuCopyCaller, 'hash'>,
  job: CopiedProduct,
  draft: CopiedDraft,
  request: Payload,
): SkuCopyPreview {
  // Has to come before originals and rules are read, because it can rewrite both in
  // `preparation.sku_copy`.
  followDraft(job, draft);
  const { preparation } = job;
  const { revision, form } = draft;
  const restore = request.restore === true;
  const replaces = request.operation === REPLACE;
  const originals = (restore ? firstValues : originalValues)(preparation, form);
  const rules = readRules(
    replaces ? (preparation.sku_copy?.rules ?? []) : request.rows || restore ? [] : request.rules,
  );
  // `before1` and `before2` keep the draft's texts, since the steps below overwrite `value1` and
  // `value2`.
  const rows = values(form).map((row): SkuCopyRow => ({ ...row, before1: row.value1, before2: row.value2 }));

  const replaced = replaces ? replaceAroundOriginals(rows, originals, request) : [];
  const repair = request.preserve_unsupported === true;
  const repairs = request.rows ? takePlannedRows(rows, request.rows, { originals, preparation, repair }) : [];
  // A row without an entry in `originals` keeps its text, as `Object.assign` ignores undefined.
  if (restore) for (const row of rows) Object.assign(row, originals[row.id]);
  // After a replacement, `rules` still hold the earlier words, so they aren't applied to rows that
  // already have the new ones.
  if (!replaces) applyPrefixSuffixRows(rows, originals, rules);
  refuseSameTexts(rows);

  const scope = productScope(preparation, form, hash);
  // Each rule gives two entries with the same conditions, so two rules give four, empty words
  // included.
  const added = rules.flatMap(({ prefix, suffix, conditions }) =>
    [prefix, suffix].map(text => ({ text, conditions })),
  );
  // `applyPreview` compares token, both revisions and scope. Texts that are too long still get a
  // preview and are refused only there.
  const preview: SkuCopyPreview = {
    rules,
    ...(replaces && ({ operation: REPLACE } satisfies Partial<SkuCopyPreview>)),
    manual_display: false,
    length_check: report(form, rows),
    token: randomUUID(),
    revision,
    preparation_revision: preparation.revision ?? 0,
    scope,
    originals,
    rows,
    claims: claimsOf(replaces ? replaced : added, { preparation, scope, hash }),
    warnings: [...PREVIEW_WARNINGS],
    fact_conflict_warnings: factConflictWarnings(rows, originals),
    repairs,
    restore,
  };
  // Two separate clones, so a caller that edits its result doesn't change the stored one. Without
  // persisting, an earlier preview stays, and this token can't be applied.
  if (request.persist !== false) preparation.sku_copy_preview = structuredClone(preview);
  return structuredClone(preview);
}
