import type { Draft, DraftAsset } from '../../contract/listings/drafts.ts';
import { waitAtMost } from '../../platform/wait.ts';
import { normalizedDraft, type ProductDraft, type ProductJob } from './record.ts';
import { readDraft, type Services } from './work.ts';

/** An image and its place in the draft. */
type Placed = Pick<DraftAsset, 'category' | 'sha256'>;

/** Then the draft is read, to see whether only the answer was lost. */
const PATIENCE_MS = 10_000;

export function assetOf({ assets }: Pick<Draft, 'assets'>, { category, sha256 }: Placed) {
  return assets.find(asset => asset.category === category && asset.sha256 === sha256);
}

export async function classify(
  { invoke }: Services,
  { id }: ProductDraft,
  asset: DraftAsset,
  category: DraftAsset['category'],
): Promise<ProductDraft> {
  return normalizedDraft(await invoke('builder.classify', { id, asset_id: asset.id, category }));
}

/** Uses images again that were taken out before. Those that the draft has never had are still missing after that. */
export async function bringBack<Image extends Placed>(
  services: Services,
  draft: ProductDraft,
  images: Image[],
): Promise<{ draft: ProductDraft; missing: Image[] }> {
  let current = draft;
  const missing: Image[] = [];
  for (const image of images) {
    if (assetOf(current, image)) continue;
    const unused = assetOf(current, { ...image, category: 'unused' });
    if (unused) current = await classify(services, current, unused, image.category);
    else missing.push(image);
  }
  return { draft: current, missing };
}

/**
 * Adds the files of images to the draft. Copying many takes minutes, so an answer is awaited for long. But when it was lost,
 * the images are in the draft already, and the seller needn't wait.
 */
export async function addImages(
  services: Services,
  job: ProductJob,
  { id, revision }: ProductDraft,
  images: Placed[],
  { paths, usable_only }: { paths: string[]; usable_only?: boolean },
): Promise<ProductDraft> {
  const category = images[0]?.category;
  const outcome = services.invoke('builder.add_images', { id, revision, paths, category, usable_only }).then(
    draft => ({ draft }),
    (error: unknown) => ({ error }),
  );
  for (;;) {
    const answer = await waitAtMost(PATIENCE_MS, outcome);
    if (answer && 'draft' in answer) return normalizedDraft(answer.draft);
    const stored = await readDraft(services, job).catch(() => undefined);
    if (stored && images.every(image => assetOf(stored, image))) return stored;
    if (answer) throw answer.error;
  }
}

/** Puts the main images into this order, by their ids. */
export async function orderMainImages(
  { invoke }: Services,
  draft: ProductDraft,
  order: string[],
): Promise<ProductDraft> {
  const { id, revision, assets } = draft;
  const main = assets.filter(({ category }) => category === 'main');
  if (main.every((asset, place) => asset.id === order[place])) return draft;
  return normalizedDraft(await invoke('builder.reorder_images', { id, revision, order }));
}
