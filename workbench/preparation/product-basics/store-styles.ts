import { createRegistry, storeIds } from '../../../images/local/sop-store-style.ts';
import { refuse } from '../../../platform/refusal.ts';
import { requireListedStore } from '../listed-stores.ts';
import { type ActionStep, assertEditVersions } from '../work.ts';

/** How the images of the product's stores look, with all earlier revisions. */
export const listStyles: ActionStep<'style_profiles'> = async ({ draft }, services) =>
  createRegistry(services).list(storeIds(draft.form));

/** Changes how the images of one store look. The product itself stays as it is. */
export const saveStyle: ActionStep<'style_profile_save'> = async (work, services) => {
  assertEditVersions(work);
  const { store_id, base_revision, visual, evidence } = work.body;
  const target = storeIds(work.draft.form).find(id => id === store_id);
  if (!target) throw refuse('只能保存本商品目标店铺的视觉风格');
  await requireListedStore(services, target);
  return createRegistry(services).save({ store_id, base_revision, visual, evidence });
};
