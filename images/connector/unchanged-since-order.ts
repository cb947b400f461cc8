import type { ImageProfile } from '../../contract/images/channels.ts';
import type { ProductionRequest } from '../../contract/products/orders.ts';
import { currentDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { modelOf } from '../providers/sop-seedream-flash.ts';
import type { Connector } from './connector-options.ts';
import type { ConnectorPlan } from './plan-fields.ts';
import { findOrder, type ImageOrder } from './product-order.ts';
import { requireSameRights } from './rights-binding.ts';

/** Everything that costs money asks here first: the product must still be the one that the images were ordered for. */
export async function checkExecutionPreconditions(
  connector: Connector,
  plan: ConnectorPlan,
): Promise<ImageOrder> {
  await requireSameRights(connector.registry, plan);
  const order = await findOrder(connector, plan);
  if (!order) throw refuse('商品已经没有这次做图的记录，请重新开始做图');
  const { state } = order.request;
  if (state === 'stale') throw refuse('商品资料有改动，这些图片已经停止制作。请重新开始做图');
  if (state === 'completed') throw refuse('商品的图片已经交付，不用再制作');
  // With another channel, the same images are ordered anew. Nobody wants to pay for both.
  const { image_request_id: followed } = order.job.preparation?.operation_plan ?? {};
  if (followed && followed !== plan.request_id)
    throw refuse('这个商品的图片已改用另一个渠道制作，这一组不再继续');
  await requireSameFiles(connector, plan, order.request);
  return order;
}

/** The seller's photos and certificates must still be those that the images were ordered with. */
export async function requireSameFiles(
  { known }: Pick<Connector, 'known'>,
  { qualifications }: Pick<ConnectorPlan, 'qualifications'>,
  { input }: ProductionRequest,
): Promise<void> {
  const certificates = input.attachments?.filter(({ id, asset_id }) =>
    qualifications.some(file => file.id === (asset_id || id)),
  );
  const needed = [...(input.source_images ?? []), ...(certificates ?? [])];
  for (const { path = '', sha256, name } of needed)
    if ((await currentDigest(path, known)) !== sha256)
      throw refuse(`“${name}”已被改动或删除，已停止做图。请到“基础资料”重新添加这个文件`);
}

/** Fails when the seller has agreed to another state of the plan. */
export function requireShown(
  { approval_digest }: Pick<ConnectorPlan, 'approval_digest'>,
  plan: ConnectorPlan,
): void {
  if (approval_digest !== plan.approval_digest) throw refuse('图片规划刚刚有改动，请看过后再开始做图');
}

/**
 * Fails when the channel makes other images now than the seller has agreed to. Its key and the hosts of its pictures can
 * change: often that is what saves a paid image.
 */
export function checkProfileDrift({ profile }: ConnectorPlan, channels: ImageProfile[]): void {
  const current = channels.find(({ id }) => id === profile.id);
  if (!current || current.enabled === false)
    throw refuse(`图片渠道“${profile.name}”已删除或停用，请先恢复这个渠道`);
  const isSame =
    current.protocol === profile.protocol &&
    current.base_url === profile.base_url &&
    modelOf(current) === modelOf(profile);
  if (!isSame) throw refuse(`图片渠道“${profile.name}”换了服务或模型，请改回原来的设置，再继续做图`);
}
