import type { ImageAsset } from '../../contract/images/making.ts';
import type { ImageSize } from '../../contract/images/sizes.ts';
import type { ProductionRequest } from '../../contract/products/orders.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { insideFolder, readLimited, replaceFile } from '../../platform/files.ts';
import { nativeImage } from '../../platform/images.ts';
import { LARGEST } from '../providers/largest-answers.ts';
import type { GenerationResult } from '../providers/multi-link-image-provider/order-types.ts';
import type { Connector } from './connector-options.ts';
import type { Made } from './draw-image.ts';
import { fileName, ORIGINALS, pathOf } from './image-files.ts';
import { hasPassed, isPart } from './image-state.ts';
import type { ConnectorPlan, ConnectorSlot } from './plan-fields.ts';

/** How far the proportions of a picture may be from those that were asked for. */
const RATIO_TOLERANCE = 0.02;

export const TRANSFORM = '按相同比例缩放至交付尺寸，原生成图保留';

export const CUT = '居中裁切至交付比例，原生成图保留';

/** Whether a picture can be used. A service paints settings in a few shapes only, and their edges don't matter. */
export function isUsable(slot: ConnectorSlot, picture: ImageSize): boolean {
  return isPart(slot) || hasShapeOf(slot, picture);
}

/** Whether a picture has the proportions that were planned. */
function hasShapeOf(slot: ImageSize, { width, height }: ImageSize): boolean {
  return Math.abs(width / height - slot.width / slot.height) <= RATIO_TOLERANCE;
}

/** Stores the picture as it was received, and the image as it is delivered. */
export async function storePicture(
  { path, width, height, answered_pictures, provider_request_id, provider_task_id }: GenerationResult,
  plan: ConnectorPlan,
  slot: ConnectorSlot,
  { output_directory }: ProductionRequest,
  { plans }: Connector,
): Promise<Made> {
  // The seller alone decides about another payment for the same image.
  const unusable = async (error: string): Promise<Made> => {
    await plans.changeSlot(plan.id, slot.id, { state: 'expired', provider_request_id, error });
    return { state: 'failed', error, wasted: slot.state !== 'received' };
  };
  if (answered_pictures > 1) return unusable(`图片服务给出了 ${answered_pictures} 张图片，不能确定用哪一张`);
  const name = `${fileName(slot.id)}.png`;
  const picture = await readLimited(path, LARGEST.picture);
  await replaceFile(insideFolder(output_directory, ORIGINALS, name), picture);
  if (!isUsable(slot, { width, height })) return unusable('图片的比例不对，不能使用');

  const size = { width: slot.width, height: slot.height };
  const isInShape = hasShapeOf(slot, { width, height });
  const decoded = await nativeImage.decode(picture);
  const image = await (await (isInShape ? decoded.resize(size) : decoded.cover(size))).png();
  const relative = pathOf(slot);
  await replaceFile(insideFolder(output_directory, relative), image);
  const asset: ImageAsset = {
    kind: slot.kind,
    order: slot.order,
    path: relative,
    sha256: bytesDigest(image),
    ...size,
    ...(slot.kind === 'sku' && { sku_ids: slot.sku_ids }),
    original_sha256: bytesDigest(picture),
    transform: isInShape ? TRANSFORM : CUT,
  };
  await plans.changeSlot(plan.id, slot.id, {
    state: hasPassed({ ...slot, asset }) ? 'completed' : 'downloaded',
    asset,
    provider_request_id,
    ...(provider_task_id && { task_id: provider_task_id }),
    error: undefined,
  });
  return { state: 'made' };
}
