import type { PromptBundle } from '../../contract/images/prompts.ts';
import type { ImageInProduction, PlanningSource } from '../../contract/images/suite.ts';
import type { ProductionInput } from '../../contract/products/orders.ts';
import {
  buildContext,
  buildPrompt,
  type PromptInput,
  promptProduct,
} from '../design/sop-image-prompt-orchestrator/index.ts';
import { isPrimary } from '../design/sop-product-anchors.ts';
import { capabilityFor } from '../providers/sop-image-capabilities.ts';
import { photosFor } from './picture-photos.ts';

/** What the image service gets for an image. */
interface PromptedImage {
  references: PlanningSource[];
  prompt_bundle: PromptBundle;
}

/**
 * Tells what the image service gets for each image of an order. What all images share is prepared once. A prompt calls the
 * photos by their numbers, so those that the service has no room for are left out first.
 */
export function promptsFor(
  input: ProductionInput,
  { protocol }: { protocol: string },
): (slot: ImageInProduction, base?: PromptBundle) => PromptedImage {
  const product = promptProduct(input as PromptInput);
  const capability = capabilityFor(protocol);
  return (slot, base) => {
    const references = fitting(photosFor(slot, input), capability.reference_input_limit);
    const context = buildContext({ input: product, slot, references, capability });
    return { references, prompt_bundle: buildPrompt({ ...context, base_prompt_bundle: base }) };
  };
}

/** Photos that show a style can be done without, and after them further views of the product. */
function fitting(photos: PlanningSource[], limit: number): PlanningSource[] {
  const rankOf = (photo: PlanningSource) => {
    if (isPrimary(photo)) return 0;
    return photo.role === 'style_reference' ? 2 : 1;
  };
  const kept = photos.toSorted((one, other) => rankOf(one) - rankOf(other)).slice(0, limit);
  return photos.filter(photo => kept.includes(photo));
}
