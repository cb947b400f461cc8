import { isDeepStrictEqual } from 'node:util';
import type { Payload } from '../../../contract/commands/index.ts';
import type { DraftForm, DraftSku } from '../../../contract/listings/drafts.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { skuValues } from '../../../contract/skus/original-texts.ts';
import type { SourcePricing } from '../../../contract/skus/skus-from-tables.ts';
import { DIMENSIONS, report, values } from '../../../contract/skus/sop-sku-limits.ts';
import type {
  AppliedSkuCopy,
  OriginalValues,
  SentSkuCopy,
  SkuDimension,
  SkuTexts,
  SkuValues,
} from '../../../contract/skus/texts.ts';
import { refuse } from '../../../platform/refusal.ts';
import { acceptedClaims, productScope } from './claims.ts';
import type { CopiedDraft, CopiedProduct, SkuCopyCaller } from './index.ts';

export async function applyPreview<D extends CopiedDraft>(
  caller: SkuCopyCaller<D>,
  job: CopiedProduct,
  draft: D,
  { token }: Payload,
): Promise<D> {
  const { preparation } = job;
  const { sku_copy_preview: preview, revision = 0 } = preparation;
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
  const { replaced } = preparation.sku_copy ?? {};
  const kept = preview.restore ? otherTexts(replaced, draft.form) : replaced;
  const saved = await saveTexts(caller, job, draft, { ...preview, suggested, replaced: kept });
  caller.changed(job, saved);
  return saved;
}

/** Puts texts into a draft, and records them. Fails when the saved draft has other ones. */
export async function saveTexts<D extends CopiedDraft>(
  { sending, invoke }: Pick<SkuCopyCaller<D>, 'sending' | 'invoke'>,
  job: CopiedProduct,
  { revision, form }: D,
  { rules, originals, suggested, claims, replaced }: Omit<SentSkuCopy, 'revision' | 'before'>,
): Promise<D> {
  const sent: SentSkuCopy = { rules, originals, suggested, replaced, revision, before: values(form), claims };
  job.preparation.sku_copy_sent = sent;
  await sending?.(job);
  const { builder_id = '' } = job;
  const saved = await invoke('builder.save', {
    id: builder_id,
    revision,
    form: withTexts(form, suggested, acceptedRows(job.preparation, sent)),
  });
  if (!isDeepStrictEqual(values(saved.form), suggested))
    throw refuse('SKU文案回读不一致，请核对原任务后继续');
  recordSent(job, sent);
  return saved;
}

/**
 * When only the answer to a save was lost, the draft has the new texts, but they aren't recorded. This does it later.
 * Otherwise the added words would be taken for a part of the originals.
 */
export function recordLostSave(job: CopiedProduct, { revision, form }: CopiedDraft): void {
  const { sku_copy_sent: sent } = job.preparation;
  if (!sent || sent.revision === revision) return;
  delete job.preparation.sku_copy_sent;
  // The seller may have changed some texts since. So the others decide.
  const now = new Set(textKeys(values(form)));
  const present = (rows: SkuValues[]) => textKeys(rows).filter(key => now.has(key)).length;
  if (present(sent.suggested) > present(sent.before)) recordSent(job, sent);
}

function textKeys(rows: SkuValues[]): string[] {
  return rows.flatMap(row =>
    DIMENSIONS.map(dimension => JSON.stringify([row.id, dimension, row[dimension]])),
  );
}

/**
 * Records what is in force now. A preview that was made before can't be applied any more. A SKU that was removed may come
 * back with its words, so what is known about them stays.
 */
function record(
  { preparation }: CopiedProduct,
  { replaced = {}, ...copy }: Omit<AppliedSkuCopy, 'at'>,
): void {
  const { replaced: _, ...earlier }: Partial<AppliedSkuCopy> = preparation.sku_copy ?? {};
  const present = new Set(copy.applied.map(({ id }) => id));
  const away = earlier.applied?.filter(({ id }) => !present.has(id)) ?? [];
  preparation.sku_copy = {
    ...earlier,
    ...copy,
    originals: { ...earlier.originals, ...copy.originals },
    applied: [...copy.applied, ...away],
    at: new Date().toISOString(),
    ...(Object.keys(replaced).length > 0 && ({ replaced } satisfies Partial<AppliedSkuCopy>)),
  };
  delete preparation.sku_copy_preview;
  delete preparation.sku_copy_sent;
}

function recordSent(job: CopiedProduct, sent: SentSkuCopy): void {
  const { preparation } = job;
  const { rules, originals, suggested, claims, replaced } = sent;
  record(job, { rules, originals, suggested, replaced, applied: acceptedRows(preparation, sent) });
  preparation.copy_claims = [...(preparation.copy_claims ?? []), ...acceptedClaims(claims)];
}

/**
 * The new texts as they are accepted. A text that the seller has typed over one of a source table isn't accepted because
 * words were added elsewhere: the price of the table doesn't hold for it.
 */
function acceptedRows(
  preparation: PreparationRecord,
  { originals, before, suggested }: Pick<SentSkuCopy, 'originals' | 'before' | 'suggested'>,
): SkuValues[] {
  const own = new Map(before.map(row => [row.id, row]));
  const known = new Map(acceptedBefore(preparation, originals).map(row => [row.id, row]));
  return suggested.map(row => {
    const accepted = known.get(row.id) ?? originals[row.id] ?? row;
    const textOf = (dimension: SkuDimension) =>
      (row[dimension] === own.get(row.id)?.[dimension] ? accepted : row)[dimension];
    return { id: row.id, value1: textOf('value1'), value2: textOf('value2') };
  });
}

/** Nothing but the originals is accepted before the first words. */
function acceptedBefore({ sku_copy }: PreparationRecord, originals: OriginalValues): SkuValues[] {
  return sku_copy?.applied ?? Object.values(originals);
}

function withTexts(form: DraftForm, rows: readonly SkuValues[], accepted: readonly SkuValues[]): DraftForm {
  const texts = new Map(rows.map(row => [row.id, row]));
  const pricedTexts = new Map(
    accepted.map((row): [string, SourcePricing['values']] => [row.id, [row.value1, row.value2]]),
  );
  const skus = (form.skus ?? []).map(sku => {
    const { value1, value2 } = texts.get(sku.id) ?? sku;
    const { source_pricing } = sku;
    const priced: Pick<DraftSku, 'source_pricing'> | undefined = source_pricing && {
      source_pricing: { ...source_pricing, values: pricedTexts.get(sku.id) ?? source_pricing.values },
    };
    return { ...sku, value1, value2, ...priced };
  });
  const changed: DraftForm = { ...form, skus };
  const { sku_text_rules } = form;
  return sku_text_rules
    ? { ...changed, sku_text_rules: { ...sku_text_rules, applied_values: values(changed) } }
    : changed;
}

/** The texts that differ from the other ones. */
export function differentTexts(rows: readonly SkuValues[], others: readonly SkuValues[]): SkuTexts {
  const known = new Map(rows.map(row => [row.id, row]));
  const entries = others.map(other => {
    const row = known.get(other.id) ?? other;
    const different = DIMENSIONS.filter(dimension => row[dimension] !== other[dimension]);
    return [other.id, Object.fromEntries(different.map(dimension => [dimension, row[dimension]]))] as const;
  });
  return Object.fromEntries(entries.filter(([, texts]) => Object.keys(texts).length > 0));
}

/** Texts of SKUs that the draft doesn't have any more. They may come back. */
export function otherTexts(texts: SkuTexts = {}, form: DraftForm): SkuTexts {
  const present = new Set(values(form).map(({ id }) => id));
  return Object.fromEntries(Object.entries(texts).filter(([id]) => !present.has(id)));
}
