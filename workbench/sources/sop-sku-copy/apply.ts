/*
 * Puts previewed SKU texts into force and records which originals and rules they came from.
 * applyPreview checks that the preview still fits, then either records the texts for display only
 * or saves them through saveTexts and records what the saved draft holds. recordLostApply catches
 * up when a save went through but its record was never made. Both ways end in record, which drops
 * the preview, so it can be applied once.
 */
import { isDeepStrictEqual } from 'node:util';
import type { Payload } from '../../../contract/commands/index.ts';
import type { DraftForm } from '../../../contract/drafts.ts';
import type { AppliedSkuCopy, SkuCopyPreview, SkuValues } from '../../../contract/sku-copy.ts';
import { report, values } from '../../../contract/sop-sku-limits.ts';
import { refuse } from '../../../platform/refusal.ts';
import { acceptedClaims } from './claims.ts';
import type { CopiedDraft, CopiedProduct, SkuCopyCaller } from './index.ts';
import { displayedTexts, productScope, skuValues } from './texts.ts';

export async function applyPreview<D extends CopiedDraft>(
  caller: SkuCopyCaller<D>,
  job: CopiedProduct,
  draft: D,
  { token }: Payload,
): Promise<D> {
  const { preparation } = job;
  const { sku_copy_preview: preview, revision = 0 } = preparation;
  // The token ties the call to this preview, while the two revisions and the scope tie the preview
  // to the present draft and preparation. A difference in one of them means that the texts were
  // worked out from something else.
  if (
    !preview ||
    preview.token !== token ||
    preview.revision !== draft.revision ||
    preview.preparation_revision !== revision ||
    preview.scope !== productScope(preparation, draft.form, caller.hash)
  )
    throw refuse('SKU文案预览已变化，请重新预览');
  if (!report(draft.form, preview.rows).can_apply)
    throw refuse('有规格文字过长或含有不允许的内容，请修改后重新预览');

  const suggested = preview.rows.map(skuValues);
  // Nothing is saved to the builder here: the draft keeps its texts, and the new ones are only
  // recorded with their display. The caller gets a copy of the draft.
  if (preview.manual_display) {
    const { rules, originals } = preview;
    const display = displayedTexts(draft.form, suggested);
    record(job, { rules, originals, suggested, applied: suggested, display });
    const updated = structuredClone(draft);
    caller.changed(job, updated);
    return updated;
  }
  // Saving comes before recording. If the save fails, the preparation is untouched and the preview
  // is still there.
  const saved = await saveTexts(caller, job, draft, suggested);
  recordApplied(job, preview, values(saved.form));
  caller.changed(job, saved);
  return saved;
}

/** Puts texts into a draft. Fails when the saved draft has other ones. */
export async function saveTexts<D extends CopiedDraft>(
  { invoke }: Pick<SkuCopyCaller<D>, 'invoke'>,
  { builder_id = '' }: CopiedProduct,
  { revision, form }: D,
  rows: readonly SkuValues[],
): Promise<D> {
  const saved = await invoke('builder.save', { id: builder_id, revision, form: withTexts(form, rows) });
  // Compares order as well as content, so rows have to stand in the same order as the form's
  // values.
  if (!isDeepStrictEqual(values(saved.form), rows)) throw refuse('SKU文案回读不一致，请核对原任务后继续');
  return saved;
}

/**
 * When only the answer to an apply was lost, the draft has the new texts, but nothing is recorded. This does it later.
 * Otherwise the words would be taken for a part of the originals.
 */
export function recordLostApply(job: CopiedProduct, { revision, form }: CopiedDraft): void {
  // An unchanged revision means that no save has reached the draft since the preview.
  const { sku_copy, sku_copy_preview: preview } = job.preparation;
  // Texts that are only displayed don't tell what the draft had before.
  if (!preview || preview.revision === revision || sku_copy?.display) return;
  const previewed = new Map(preview.rows.map(row => [row.id, row]));
  const arrived = values(form).some(({ id, ...now }) => {
    const { value1, value2, before1, before2 } = previewed.get(id) ?? {};
    // Only a text that the preview meant to change counts as a sign. If 红色 was to become 新款红色 and
    // the draft now has 新款红色, the save arrived; a text that was to stay 红色 proves nothing. One
    // such text is enough.
    return (now.value1 === value1 && value1 !== before1) || (now.value2 === value2 && value2 !== before2);
  });
  // Records the previewed texts, not the draft's present ones, which may have been edited since.
  if (arrived) recordApplied(job, preview, preview.rows.map(skuValues));
}

/** Records what is in force now. A preview that was made before can't be applied any more. */
export function record(
  { preparation }: CopiedProduct,
  { display = {}, ...copy }: Omit<AppliedSkuCopy, 'at'>,
): void {
  // Takes the earlier display out, so that it can't outlive the texts it belonged to; other
  // earlier fields stay unless copy replaces them.
  const { display: _, ...earlier } = preparation.sku_copy ?? {};
  const at = new Date().toISOString();
  preparation.sku_copy = { ...earlier, ...copy, at, ...(Object.keys(display).length > 0 && { display }) };
  delete preparation.sku_copy_preview;
}

function recordApplied(job: CopiedProduct, preview: SkuCopyPreview, applied: SkuValues[]): void {
  const { preparation } = job;
  const { rules, originals, rows, claims } = preview;
  record(job, { rules, originals, suggested: rows.map(skuValues), applied });
  preparation.copy_claims = [...(preparation.copy_claims ?? []), ...acceptedClaims(claims)];
}

function withTexts(form: DraftForm, rows: readonly SkuValues[]): DraftForm {
  const texts = new Map(rows.map(row => [row.id, row]));
  const skus = (form.skus ?? []).map(sku => {
    // A SKU without a row keeps its texts.
    const { value1, value2 } = texts.get(sku.id) ?? sku;
    const { source_pricing } = sku;
    // The pricing record holds the texts too, so they change together. A SKU without such a record
    // gets none.
    const priced = source_pricing && { source_pricing: { ...source_pricing, values: [value1, value2] } };
    return { ...sku, value1, value2, ...priced };
  });
  const changed = { ...form, skus } as DraftForm;
  const { sku_text_rules } = form;
  // Takes applied_values from the changed form, so they match the new texts and not the old ones.
  return sku_text_rules
    ? { ...changed, sku_text_rules: { ...sku_text_rules, applied_values: values(changed) } }
    : changed;
}
