import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { isAdopted } from '../../../images/plans/planned-product.ts';
import { same } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { syncCopySkills } from '../adopted-texts.ts';
import { markChanged, saveForm } from '../changes.ts';
import { updateListedPhotos } from '../photos-in-listing.ts';
import { reopenImages } from '../planned-images.ts';
import { checkedOptions } from '../product-basics/lapsed-store-check.ts';
import { viewProduct } from '../product-view.ts';
import { currentMatrix } from '../readiness.ts';
import type { Preparation, ProductDraft } from '../record.ts';
import { followSkus, keepRemovedSkus, noteRemovedSkus, removedSkus } from '../skus/removed-skus.ts';
import { judgeTitle } from '../title-check.ts';
import { type ActionStep, readDraft, type Services, type Work } from '../work.ts';
import { readData } from './allowed-values.ts';
import { readForm } from './form.ts';
import { priceSkus, pricingRule } from './pricing-rule.ts';
import { formWithRestored } from './restored-sku.ts';

type ProductForm = ProductDraft['form'];

/** Stores what the seller has changed: the record (`data`), the draft (`form`), or a removed SKU that comes back. */
export const saveProduct: ActionStep<'save'> = async (work, services) => {
  const { job, draft, body, persist } = work;
  const { preparation } = job;
  const { options, facts, pricing } = preparation;
  const { removed_skus: named, ...data } = readData(body.data);
  const { pricing: sent = pricing } = data;
  // After new costs, the seller has to confirm the rule again. Saving something else doesn't do that.
  const rule = same(sent, pricing) ? pricing : pricingRule(sent);
  const changes: Partial<Preparation> = { ...data, pricing: rule };
  // The record itself changes after the draft: before that, it is stored once more with the removed SKUs.
  const next = { ...preparation, ...changes };
  if (!next.name.trim() && !next.source.trim()) throw refuse('商品名称或来源不能同时为空', 400);

  let saved = draft;
  const form = await formToSave(
    { ...work, job: { ...job, preparation: next } },
    services,
    !same(rule, pricing),
  );
  if (form) {
    await noteRemovedSkus(work);
    const removed = removedSkus({ before: draft.form.skus, after: form.skus, named, facts });
    await keepRemovedSkus(work, removed);
    saved = await saveForm(services, work, form);
  }
  if (data.direction !== preparation.direction) followDirection(preparation, data.direction);
  Object.assign(preparation, changes);
  if (form) followForm(preparation, draft.form, saved.form);
  preparation.options = checkedOptions(data.options, options, saved.form);
  markChanged(job, saved);
  reopenImages(job, saved);
  await persist();
  // A new SKU gets its photo. When that file is lost, everything is saved all the same, and the next step says what is missing.
  const listed = form
    ? await updateListedPhotos(services, job, saved).catch(() => readDraft(services, job))
    : saved;
  if (listed !== saved) await persist();
  saved = listed;

  const { title } = saved.form;
  const adopted = preparation.copy_skills?.title?.adopted;
  if (adopted && title.trim() && title !== draft.form.title) {
    adopted.title_rule = await judgeTitle(services, saved, title);
    await persist();
  }
  return viewProduct(services, job, saved);
};

/**
 * The client's form, or the draft's own: with a SKU that comes back, or with the prices that a new rule gives it. Undefined
 * when the draft stays as it is.
 */
async function formToSave(
  work: Work,
  services: Services,
  hasNewRule: boolean,
): Promise<ProductForm | undefined> {
  const { job, draft, body } = work;
  const { preparation } = job;
  const isRepriced =
    hasNewRule && preparation.pricing.mode === 'source_plus' && currentMatrix(preparation) !== undefined;
  const sent =
    body.restore_sku_id === undefined
      ? (body.form ?? (isRepriced ? draft.form : undefined))
      : await formWithRestored(work, services);
  if (sent === undefined) return undefined;
  const form = readForm(sent, draft);
  return priceSkus(work, services, form);
}

/** A plan under review follows what the seller decides, so that its adoption doesn't bring the earlier direction back. */
function followDirection({ operation_plan: plan }: Preparation, direction: string | undefined): void {
  if (direction?.trim() && plan?.proposed && !isAdopted(plan))
    plan.proposed = { ...plan.proposed, direction };
}

/** Takes over what the seller has changed in the draft. */
function followForm(preparation: Preparation, before: ProductForm, after: ProductForm): void {
  followSkus(preparation, after.skus);
  const { source_refresh, matrix, workflow, pricing } = preparation;
  syncCopySkills(preparation, before, after);
  if (source_refresh && matrix?.source_attachment_id === workflow?.snapshot)
    source_refresh.needs_pricing_review = !pricing.confirmed || after.skus.some(hasPricingErrors);
}

function hasPricingErrors({ pricing_errors }: DraftSku): boolean {
  return Array.isArray(pricing_errors) && pricing_errors.length > 0;
}
