import type {
  ListedOneclickImage,
  PendingOneclickImages,
} from '../../../contract/images/oneclick-adoption.ts';
import type { DraftAsset } from '../../../contract/listings/drafts.ts';
import { refuse } from '../../../platform/refusal.ts';
import { addImages, assetOf, bringBack, classify, orderMainImages } from '../images-in-draft.ts';
import { outcome } from '../outdated-results.ts';
import type { Preparation, ProductDraft, ProductJob } from '../record.ts';
import { readDraft, type Services } from '../work.ts';
import { copyPath } from './listing-copies.ts';

/** Which main images a draft gets, and the digests of those that make room for them. */
type Exchange = Pick<PendingOneclickImages, 'set_id' | 'selected' | 'replaced'>;

/** The attempt that was cut off when some of its images were in the draft already. */
export function begunExchange(
  { oneclick_main_pending: pending }: Preparation,
  draft: ProductDraft,
): PendingOneclickImages | undefined {
  return pending?.selected.some(image => mainImage(draft, image)) ? pending : undefined;
}

/**
 * The program itself has put these into the listing: the product's photos, the images of earlier sets, and those of an attempt
 * that was cut off before the seller has chosen others. What the seller has added there, or has accepted one by one, stays.
 */
export function replacedImages(
  { listed_photos = [], oneclick_main_receipts = {} }: Preparation,
  selected: ListedOneclickImage[],
  begun?: PendingOneclickImages,
): string[] {
  const images = [
    ...listed_photos.filter(({ category }) => category === 'main'),
    ...Object.values(oneclick_main_receipts).flatMap(({ assets }) => assets),
    ...(begun?.selected ?? []),
  ];
  const digests = new Set([...images.map(({ sha256 }) => sha256), ...(begun?.replaced ?? [])]);
  for (const { sha256 } of selected) digests.delete(sha256);
  return [...digests];
}

/** Each step looks at what the draft has, so a repetition does only what is left. */
export async function exchangeImages(
  services: Services,
  job: ProductJob,
  before: ProductDraft,
  { set_id, selected, replaced }: Exchange,
): Promise<ProductDraft> {
  const images = selected.map(image => ({ ...image, category: 'main' as const }));
  let { draft, missing } = await bringBack(services, before, images);
  // Otherwise, each repetition would add them once more.
  const isAltered = ({ category, name, sha256 }: DraftAsset) =>
    category === 'main' && missing.some(image => image.name === name) && !replaced.includes(sha256);
  if (draft.assets.some(isAltered)) throw refuse(ALTERED);
  if (missing.length > 0) {
    const paths = missing.map(image => copyPath(services.root, set_id, image));
    draft = await addImages(services, job, draft, missing, { paths });
  }
  if (!images.every(image => assetOf(draft, image))) throw refuse(ALTERED);

  // The listing has the new images before it loses the old ones.
  const shown = new Set(draft.form.skus.map(({ image }) => image));
  for (const asset of draft.assets.filter(leaves(replaced)))
    draft = await classify(services, draft, asset, shown.has(asset.id) ? 'sku' : 'unused');
  const first = images.flatMap(image => assetOf(draft, image)?.id ?? []);
  const others = draft.assets.filter(({ category, id }) => category === 'main' && !first.includes(id));
  await orderMainImages(services, draft, [...first, ...others.map(({ id }) => id)]);
  return readDraft(services, job);
}

const ALTERED = '商品里的一键主图与所选图片不一致，请在商品填写页停用这些图片，再重新放进商品';

/** A digest of all images that an exchange doesn't concern, and of what the SKUs show. `drafts` are those before it. */
export function otherImages(
  { selected, replaced }: Exchange,
  drafts: ProductDraft[],
): (draft: ProductDraft) => string {
  const gone = new Set(drafts.flatMap(({ assets }) => assets.filter(leaves(replaced))).map(({ id }) => id));
  const isOther = ({ id, sha256 }: DraftAsset) =>
    !gone.has(id) && !selected.some(image => image.sha256 === sha256);
  return draft => {
    const assets = draft.assets.filter(isOther).toSorted((a, b) => (a.id < b.id ? -1 : 1));
    return outcome({ ...draft, assets }, 'images');
  };
}

export function mainImage(
  draft: ProductDraft,
  { sha256 }: Pick<DraftAsset, 'sha256'>,
): DraftAsset | undefined {
  return assetOf(draft, { category: 'main', sha256 });
}

function leaves(replaced: string[]): (asset: DraftAsset) => boolean {
  return ({ category, sha256 }) => category === 'main' && replaced.includes(sha256);
}
