import { join } from 'node:path';
import { currentDigest } from '../../platform/digest.ts';
import { fail } from './failure.ts';
import type { InputPhoto, OneclickInput } from './product-input.ts';

/** The `role` of a photo that shows the product as a whole, and its file. */
export function primaryOf({ source_images }: OneclickInput): InputPhoto | undefined {
  return source_images.find(({ role }) => role === 'product_primary') ?? source_images[0];
}

/** The photo that all images follow. Fails when it isn't the one any more from which the set was planned. */
export async function primaryPhoto(input: OneclickInput, root: string): Promise<InputPhoto> {
  const photo = primaryOf(input);
  if (!photo) throw fail('缺少已确认实物主照片');
  if ((await currentDigest(join(root, photo.path))) !== photo.sha256)
    throw fail('实物照片已变化，这次没有扣费。请到“基础资料”，用“添加照片”重新添加这张照片');
  return photo;
}
