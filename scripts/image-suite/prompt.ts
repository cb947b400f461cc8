import type { ImageDraft } from '../../contract/images/plan-draft.ts';
import type { PlannedProduct } from '../../images/plans/planned-product.ts';
import { imagePrompts } from '../../images/plans/sop-image-workbench/index.ts';
import { printHeading } from './sheet.ts';

/** Prints what an image model is told for the images with these ids, or for all. */
export function printPrompts({ images, ...draft }: ImageDraft, product: PlannedProduct, ids: string[]): void {
  const { name } = product.preparation;
  const promptOf = imagePrompts(draft, product);
  const wanted = images.filter(({ id }) => ids.length === 0 || ids.includes(id));
  if (wanted.length === 0) console.log(`${name}：没有编号为 ${ids.join('、')} 的图片`);
  for (const slot of wanted) {
    printHeading(`${name} ${slot.id}`);
    // One that waits isn't made until it has what it needs.
    console.log(slot.needs_processing ?? promptOf(slot).prompt);
  }
}
