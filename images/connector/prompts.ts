import type { PromptBundle } from '../../contract/images/model-prompts.ts';
import type { ImageInProduction, PlanningSource } from '../../contract/images/planned-image.ts';
import type { ProductionInput } from '../../contract/products/orders.ts';
import {
  buildContext,
  buildPrompt,
  type PromptInput,
  promptProduct,
} from '../design/sop-image-prompt-orchestrator/index.ts';
import { capabilityFor } from '../providers/sop-image-capabilities.ts';
import { fittingPhotos, photosFor } from './photos-for-image.ts';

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
    const references = fittingPhotos(photosFor(slot, input), capability.reference_input_limit);
    const context = buildContext({ input: product, slot, references, capability });
    return { references, prompt_bundle: buildPrompt({ ...context, base_prompt_bundle: base }) };
  };
}
