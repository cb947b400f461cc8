import { categoryNames, type DraftForm, targetStores } from '../../contract/listings/drafts.ts';
import type { AdoptedVersion, BuilderSnapshot, ProductPlan } from '../../contract/products/plan.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { imagePlanHash, skuFactsHash } from './plan-hashes.ts';

/** The draft that a plan is adopted with. The seller may still choose its stores when the plan is adopted without them. */
export function takeSnapshot(plan: ProductPlan, form: DraftForm, withStores: boolean): BuilderSnapshot {
  const { store_id = '', publish_date = '', title = '', attributes = [], skus = [] } = form;
  const stores = { store_id, store_ids: targetStores(form), publish_date, category: categoryNames(form) };
  return {
    ...(withStores ? stores : { store_id: '', store_ids: [], publish_date: '', category: [] }),
    title,
    attributes: structuredClone(attributes),
    sku_ids: skus.map(({ id }) => id),
    sku_facts_hash: skuFactsHash(form),
    image_plan_hash: imagePlanHash(plan),
  };
}

/** Whether the plan and its draft are still the ones that were adopted, with the same stores. */
export function matchesSnapshot(version: AdoptedVersion, plan: ProductPlan, form: DraftForm): boolean {
  return canonicalDigest(takeSnapshot(plan, form, true)) === canonicalDigest(version.builder_snapshot);
}
