import type { ImageDraft } from '../../contract/image-plans.ts';
import type { PlannedProduct } from '../../images/plans/planned-product.ts';
import { imagePrompts } from '../../images/plans/sop-image-workbench/index.ts';
import { printHeading } from './sheet.ts';

/** Prints what an image model is told: for one image by its id, or for all. */
export function printPrompts(draft: ImageDraft, product: PlannedProduct, wanted: string): void {
  const promptOf = imagePrompts(draft, product);
  for (const slot of draft.images.filter(({ id }) => wanted === 'all' || id === wanted)) {
    printHeading(`${product.preparation.name} ${slot.id}`);
    console.log(promptOf(slot).prompt);
  }
}
