import type { StoreStyleProfile } from '../../../contract/store-styles.ts';
import { createRegistry, storeIds } from '../../../images/local/sop-store-style.ts';
import { refuse } from '../../../platform/refusal.ts';
import { assertEditVersions, type Step } from '../work.ts';
import { requireListedStore } from './store-check.ts';

/** How the images of the product's stores look, with all earlier revisions. */
export const listStyles: Step<StoreStyleProfile[]> = async ({ draft }, services) =>
  createRegistry(services).list(storeIds(draft.form));

/** Changes how the images of one store look. The product itself stays as it is. */
export const saveStyle: Step<StoreStyleProfile> = async (work, services) => {
  assertEditVersions(work);
  const { store_id, base_revision, visual, evidence } = work.body;
  const target = storeIds(work.draft.form).find(id => id === store_id);
  if (!target) throw refuse('只能保存本商品目标店铺的视觉风格');
  await requireListedStore(services, target);
  return createRegistry(services).save({ store_id, base_revision, visual, evidence });
};
