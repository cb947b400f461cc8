import type { ImageProfile } from '../../../../contract/images/channels.ts';
import { areAllDrawn, areOnlyPartsPainted } from '../../../../contract/images/drawn-images.ts';
import type { AdoptedImageProfile, ProductPlan } from '../../../../contract/products/plan.ts';
import { isAdopted } from '../../../../images/plans/planned-product.ts';
import { refuse } from '../../../../platform/refusal.ts';
import type { Services } from '../../work.ts';
import type { Adoption } from './plan-to-adopt.ts';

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
