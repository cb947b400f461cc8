import { LARGEST_PHOTOS, MOST_PHOTOS } from '../contract/limits.ts';
import type { SourcingImage, SourcingPreview } from '../contract/sourcing/preview.ts';

/** Of the photos that go with a plan. */
const MOST_PRIMARY = 10;

/** Marks the pictures that go with the plan, and names the picture of each SKU. */
export function withSelection(preview: SourcingPreview): SourcingPreview {
  const selected = selectedImages(preview);
  const names = new Set(selected.map(({ name }) => name));
  const count = (kind: SourcingImage['kind']) => selected.filter(image => image.kind === kind).length;
  return {
    ...preview,
    skus: preview.skus.map(row => ({ ...row, image_name: pictureAt(preview, row.image_url)?.name ?? '' })),
    images: preview.images.map(image => ({ ...image, selected_for_ai: names.has(image.name) })),
    image_summary: {
      ...preview.image_summary,
      ai_selected: selected.length,
      selected_counts: { primary: count('primary'), sku: count('sku'), detail: count('detail') },
    },
  };
}

/**
 * The pictures that go with the plan, each with the kind for which it was chosen: main ones, one for each first value of the
 * SKUs that are sold, and as many of the details as there is room for.
 */
export function selectedImages(
  preview: Pick<SourcingPreview, 'images' | 'skus' | 'expanded_skus'>,
): SourcingImage[] {
  const usable = preview.images.filter(isSaved);
  const selected = new Map<string, SourcingImage>();
  let sum = 0;

  function select(image: SourcingImage, kind: SourcingImage['kind']): boolean {
    if (selected.has(image.name)) return true;
    if (selected.size >= MOST_PHOTOS || sum + image.size > LARGEST_PHOTOS) return false;
    selected.set(image.name, { ...image, kind });
    sum += image.size;
    return true;
  }

  for (const image of usable.filter(({ kind }) => kind === 'primary').slice(0, MOST_PRIMARY))
    select(image, 'primary');
  const sold = new Set(preview.expanded_skus.flatMap(row => (row.active ? row.id : [])));
  const covered = new Set<string>();
  for (const { id, source_specs, image_url } of preview.skus) {
    const [value = ''] = source_specs;
    const image = sold.has(id) && !covered.has(value) ? pictureAt(preview, image_url) : undefined;
    if (image && select(image, 'sku')) covered.add(value);
  }
  for (const image of usable.filter(({ kind }) => kind === 'detail')) select(image, 'detail');
  return [...selected.values()];
}

function pictureAt(
  { images }: Pick<SourcingPreview, 'images'>,
  url: string | null,
): SourcingImage | undefined {
  return images.find(image => image.url === url && isSaved(image));
}

function isSaved({ name, status }: SourcingImage): boolean {
  return name !== '' && status === 'saved';
}
