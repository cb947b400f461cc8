import type { ImageProfile } from '../../../../contract/images/channels.ts';
import { areAllDrawn, areOnlyPartsPainted } from '../../../../contract/images/drawn-images.ts';
import type { AdoptedImageProfile, ProductPlan } from '../../../../contract/products/plan.ts';
import type { BlockingItem, ReadinessResult } from '../../../../contract/products/plan-readiness.ts';
import type { StoreRecord } from '../../../../contract/stores.ts';
import { isAdopted } from '../../../../images/plans/planned-product.ts';
import { Refusal, refuse } from '../../../../platform/refusal.ts';
import {
  blockingItems,
  executionReadiness,
  imageReadiness,
  p2Readiness,
  readExecutionReadyPlan,
  transitionExecutionReady,
} from '../../../plan/sop-product-plan/index.ts';
import { listStores } from '../../listed-stores.ts';
import type { Services } from '../../work.ts';
import type { Adoption } from './adoption.ts';
import { versionId } from './freeze.ts';

/** Whether what follows on an adoption can be done. What the checks of a whole listing found is stored in any case. */

export async function isWholePlanReady(adoption: Adoption): Promise<void> {
  const { work, services, record, product, plan } = adoption;
  const { job, persist } = work;
  const stores = await listStores(services);
  const readiness = executionReadiness(plan, product, stores);
  const known = readExecutionReadyPlan(record, job.id);
  const checked =
    known.state === 'ready_checking' ? known : transitionExecutionReady(known, 'ready_checking');
  record.execution_ready_plan = { ...checked, plan_version_id: versionId(adoption), readiness };
  job.preparation.execution_readiness = rulesReadiness(adoption, stores);
  await persist();
  requireNone(readiness.blocking_items, '方案还不能采用：');
}

/** The store, the category and the attributes. */
export async function areRulesMet(adoption: Adoption): Promise<void> {
  const { work, services } = adoption;
  const { preparation } = work.job;
  const readiness = rulesReadiness(
    adoption,
    preparation.category_rules ? await listStores(services) : undefined,
  );
  preparation.execution_readiness = readiness;
  await work.persist();
  requireNone(readiness.blocking_items, '采用前 Readiness 未通过：');
}

export function areImagesPossible({ plan, product }: Adoption): void {
  const { blocking_items } = imageReadiness(plan, product);
  const policy = blockingItems('execution_policy', [
    [
      'execution_policy_missing',
      'execution_policy',
      !plan.execution_policy && '还没有选择商品图片从哪里来',
      '请选择商品图片用照片，还是由AI制作',
    ],
  ]);
  requireNone([...blocking_items, ...policy], '图片还不能制作：');
}

/** Images are only made by the channel that the seller has chosen for the plan. */
export async function chosenChannel({ services, plan }: Adoption): Promise<AdoptedImageProfile | undefined> {
  const { execution_policy: policy } = plan;
  if (policy?.ai_image_generation !== true) return undefined;
  const profile = await channelFor(plan, policy.image_profile_id, services);
  if (!profile) throw refuse('本次图片渠道不存在或缺少已保存密钥，请重新选择');
  return adoptedProfile(profile);
}

/** Whether a channel's service can make a plan's images. Some only paint parts of images that are drawn here. */
export function suits(
  profile: ImageProfile,
  plan: Pick<ProductPlan, 'images' | 'image_system_version'>,
): boolean {
  return profile.protocol !== 'jimeng46_cv' || areAllDrawn(plan) || areOnlyPartsPainted(plan);
}

/** A channel that can make a plan's images. It needs no key when templates draw all of them. Fails when its service can't. */
export async function channelFor(
  plan: Pick<ProductPlan, 'images' | 'image_system_version'>,
  profile_id: unknown,
  { channels }: Pick<Services, 'channels'>,
): Promise<ImageProfile | undefined> {
  if (areAllDrawn(plan)) return (await channels.list()).find(({ id }) => id === profile_id);
  const profile = await channels.findUsable(profile_id);
  if (profile && !suits(profile, plan)) throw refuse('所选图片渠道只能画场景和背景，请换一个能做整张图片的');
  return profile;
}

export function adoptedProfile(profile: ImageProfile): AdoptedImageProfile {
  const { id, name, protocol, model, revision = 0, key_revision = 0 } = profile;
  return { id, name, provider: protocol, protocol, model, revision, key_revision };
}

/** Images that were ordered already stay with their channel. */
export async function earlierChannel({ record }: Adoption): Promise<AdoptedImageProfile | undefined> {
  return isAdopted(record) ? record.adopted_version?.image_profile : undefined;
}

function rulesReadiness({ work, product: { form } }: Adoption, stores?: StoreRecord[]): ReadinessResult {
  return p2Readiness({ form, stores, categoryRules: work.job.preparation.category_rules });
}

/** The seller reads the reasons. Clients get the items as well, with what can be done about them. */
export function requireNone(
  blocking_items: BlockingItem[],
  refusal: string,
  { code, textOf = ({ reason }) => reason }: { code?: string; textOf?: (item: BlockingItem) => string } = {},
): void {
  if (blocking_items.length === 0) return;
  const reasons = blocking_items.map(textOf).join('；');
  throw Object.assign(new Refusal(refusal + reasons, { code }), { blocking_items });
}
