import type { ProductView } from '../../../contract/products/listing-jobs.ts';
import type { SkuValues } from '../../../contract/skus/texts.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { create, proposeWords, type SkuCopyEngine } from '../../../skus/texts/sop-sku-copy/index.ts';
import { syncCopySkills } from '../adopted-texts.ts';
import { changed, markChanged, saveForm } from '../changes.ts';
import { viewProduct } from '../product-view.ts';
import type { ProductDraft } from '../record.ts';
import { type ActionStep, readDraft, type Services, type Work } from '../work.ts';

/** Takes over advertising words that were confirmed in a file. */
export const importSkuClaims: ActionStep<'sku_claims_import'> = async (work, services) => {
  const { job, draft, body, persist } = work;
  engineFor(work, services).importClaims(job, draft, body);
  await persist();
  return viewProduct(services, job, draft);
};

/** Keeps the marketplace's limits for SKU texts, as the seller has found them. */
export const confirmSkuLimits: ActionStep<'sku_limits'> = (work, services) =>
  changeDraft(work, services, engine => engine.confirmLimits(work.job, work.draft, work.body));

export const previewSkuCopy: ActionStep<'sku_copy_preview'> = async (work, services) => {
  const { job, draft, body, persist } = work;
  const preview = engineFor(work, services).preview(job, draft, body);
  if (body.persist !== false) await persist();
  return preview;
};

/** Replaces a text in the words around the SKUs' originals. */
export const replaceSkuTexts: ActionStep<'sku_copy_replace'> = async (work, services) => {
  const { job, draft, body, persist } = work;
  const { updated, ...counts } = await changeTexts(work, services, engine =>
    engine.replace(job, draft, body),
  );
  if (counts.hit_sku_count > 0) {
    syncCopySkills(job.preparation, draft.form, updated.form);
    await persist();
  }
  return { ...(await viewProduct(services, job, updated)), ...counts };
};

/** Puts the previewed texts into the draft. */
export const applySkuCopy: ActionStep<'sku_copy_apply'> = (work, services) =>
  changeDraft(work, services, engine => engine.apply(work.job, work.draft, work.body));

/** Asks a model for words around the SKU texts. */
export const proposeSkuCopy: ActionStep<'sku_copy_candidates'> = ({ job, draft, body }, { invoke }) =>
  proposeWords(invoke, job, draft, body);

/** Puts texts that were planned for the SKUs into the draft. Whoever adopts them accepts the words that they add. */
export function putSkuTexts(
  work: Work,
  services: Services,
  rows: readonly SkuValues[],
): Promise<ProductDraft> {
  const { job, draft } = work;
  return changeTexts(work, services, engine => {
    const { token } = engine.preview(job, draft, { rows });
    return engine.apply(job, draft, { token });
  });
}

async function changeDraft(
  work: Work,
  services: Services,
  change: (engine: SkuCopyEngine<ProductDraft>) => Promise<ProductDraft>,
): Promise<ProductView> {
  const { job, draft, persist } = work;
  const updated = await changeTexts(work, services, change);
  syncCopySkills(job.preparation, draft.form, updated.form);
  await persist();
  return viewProduct(services, job, updated);
}

async function changeTexts<R>(
  work: Work,
  services: Services,
  change: (engine: SkuCopyEngine<ProductDraft>) => Promise<R>,
): Promise<R> {
  try {
    return await change(engineFor(work, services));
  } catch (error) {
    // The draft may be saved, and then turn out to have other texts than were sent.
    const current = await readDraft(services, work.job).catch(() => work.draft);
    if (current.revision !== work.draft.revision) await changed(work, current);
    throw error;
  }
}

/** The engine for SKU texts in the hands of an action. */
export function engineFor(work: Work, services: Services): SkuCopyEngine<ProductDraft> {
  return create<ProductDraft>({
    invoke: (_, { form }) => saveForm(services, work, form),
    hash: canonicalDigest,
    changed: (_, draft) => markChanged(work.job, draft),
    sending: () => work.persist(),
    // Buyers choose by the draft's texts.
    replaces: 'words',
  });
}
