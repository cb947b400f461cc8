import type { ImageLayers } from '../../../contract/preparation.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { ProductDraft, ProductJob } from '../record.ts';
import type { Services, Work } from '../work.ts';
import type { SelectedImage, StoredSet } from './engine.ts';

/** Puts the selected images into the product's listing. After an interruption, it goes on where it was. */
export async function acceptSelection(
  _work: Work,
  _services: Services,
  _set: StoredSet & { validated_selection?: SelectedImage[] },
  _input_digest: string,
): Promise<void> {
  throw refuse('一键主图尚未开放');
}

/** How many images the listing has from its last accepted set. Null when that doesn't fit the product any more. */
export async function acceptedLayers(
  _root: string,
  _job: ProductJob,
  _draft: ProductDraft,
  _input_digest: string,
): Promise<ImageLayers | null> {
  return null;
}
