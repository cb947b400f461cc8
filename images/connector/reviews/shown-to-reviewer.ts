import type { ProductionInput } from '../../../contract/products/orders.ts';
import type { ProductFact } from '../../../contract/products/preparation.ts';
import { readUnchanged } from '../../../platform/digest.ts';
import { nativeImage } from '../../../platform/images.ts';
import { refuse } from '../../../platform/refusal.ts';

/** In pixels a side. Models see no more, and large photos would hold up everything else. */
export const LARGEST = 2048;

/** A picture as a model sees it. Fails when the file isn't the one any more that it should be. */
export async function pictureUrl(path: string, sha256: string, changed: string): Promise<string> {
  const bytes = await readUnchanged(path, sha256);
  if (!bytes) throw refuse(changed);
  const picture = await nativeImage.decode(bytes, { width: LARGEST, height: LARGEST });
  return picture.dataUrl();
}

/** Those about SKUs repeat the SKUs' texts. */
export function reviewedFacts({ facts = [] }: ProductionInput): ProductFact[] {
  return facts.filter(({ status, matrix }) => status === 'confirmed' && !matrix);
}
