import { areAllDrawn } from '../../../../contract/images/drawn-images.ts';
import type { ProductView } from '../../../../contract/products/listing-jobs.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import type { ReadinessResult } from '../../../../contract/products/plan-readiness.ts';
import type { StoreRecord } from '../../../../contract/stores.ts';
import {
  blockingItems,
  executionReadiness,
  readinessOf,
  refusalOf,
  skuPlanPoint,
} from '../../../plan/sop-product-plan/index.ts';
import { listStores } from '../../listed-stores.ts';
import { viewProduct } from '../../product-view.ts';
import type { Services, Step, Work } from '../../work.ts';
import { shownPlan } from '../revise.ts';
import { areSkusCurrent } from './adoption-obstacles.ts';
import { suits } from './image-channel.ts';
import { type Adoption, openAdoption } from './plan-to-adopt.ts';

/** The seller's stores, for a plan that can still be checked. */
export const readStores: Step<StoreRecord[]> = async (work, services) => {
  shownPlan(work);
  return listStores(services);
};

/** Tells the seller whether the proposed plan can be carried out as it is. */
export async function checkReadiness(
  work: Work,
  services: Services,
  stores: StoreRecord[],
): Promise<ProductView> {
  const { job, draft, persist } = work;
  const plan = shownPlan(work);
  // The seller may have chosen other texts and images since the plan was proposed. These are adopted.
  const adoption = openAdoption(work, services, plan, true);
  const readiness = withShownSkus(executionReadiness(adoption.plan, adoption.product, stores), adoption);
  plan.readiness_preview = {
    ...(await withChannel(services, adoption.plan, readiness)),
    builder_revision: draft.revision,
    preparation_revision: job.preparation.revision,
    plan_revision: plan.revision,
    checked_at: new Date().toISOString(),
  };
  await persist();
  return viewProduct(services, job, draft);
}

/** Prices and SKUs that have changed since can't be adopted unseen. */
function withShownSkus(readiness: ReadinessResult, adoption: Adoption): ReadinessResult {
  const { blocking_items, rule_evidence, warnings } = readiness;
  if (blocking_items.some(({ code }) => code === 'sku_plan_invalid')) return readiness;
  const reason = refusalOf(() => areSkusCurrent(adoption));
  const items = blockingItems('sku', [skuPlanPoint(reason)]);
  return readinessOf([...blocking_items, ...items], rule_evidence, warnings);
}

/** Images are only made by a channel that the seller has set up. Those that templates draw need none. */
async function withChannel(
  { channels }: Services,
  plan: ProductPlan,
  result: ReadinessResult,
): Promise<ReadinessResult> {
  const { blocking_items, rule_evidence, warnings } = result;
  const { execution_policy: policy } = plan;
  const id = policy?.image_profile_id;
  const isNamed = !blocking_items.some(({ code }) => code === 'image_profile_missing');
  if (policy?.ai_image_generation !== true || !id || !isNamed) return result;

  const profile = (await channels.list()).find(known => known.id === id);
  const field = 'execution_policy.image_profile_id';
  const items = blockingItems('images', [
    ['image_profile_not_found', field, !profile && '所选图片渠道已不存在', '请重新选择图片渠道'],
    [
      'image_profile_key_missing',
      field,
      profile && !areAllDrawn(plan) && !channels.hasKey(profile) && '所选图片渠道还没有密钥',
      '请为这个图片渠道填写密钥',
    ],
    [
      'image_profile_unsuited',
      field,
      profile && !suits(profile, plan) && '所选图片渠道做不了整张图片',
      '请换一个图片渠道',
    ],
  ]);
  return readinessOf([...blocking_items, ...items], rule_evidence, warnings);
}
