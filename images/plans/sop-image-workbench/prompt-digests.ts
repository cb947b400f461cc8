import type { CompactPrompt, PromptBundle } from '../../../contract/images/model-prompts.ts';
import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import {
  buildContext,
  buildPrompt,
  type PromptInput,
  promptProduct,
  VERSION,
} from '../../design/sop-image-prompt-orchestrator/index.ts';
import { capabilityFor } from '../../providers/sop-image-capabilities.ts';
import {
  adoptedAudiences,
  adoptedSellingPoints,
  descriptionOf,
  factsOf,
  nameOf,
  type PlannedProduct,
} from '../planned-product.ts';
import { type DraftSources, photosForImages } from './photos-in-plan.ts';

/** Plans are made before the seller chooses a service for images. So the prompts have to fit the usual one. */
const PROTOCOL = 'ark_seedream_5_flash';

/**
 * Gives the images their prompts, or those of the given ids. The prompts' texts aren't kept: they are made again when the
 * images are. The draft's digest is left to the caller.
 */
export function attachPromptBundles(
  draft: ImageDraft,
  product: PlannedProduct,
  ids?: readonly string[],
): ImageDraft {
  if (!draft.image_content_version) return draft;
  const promptOf = currentPrompts(draft, product);
  const images = draft.images.map(
    (slot): ImageSlot => (ids && !ids.includes(slot.id) ? slot : { ...slot, prompt_bundle: promptOf(slot) }),
  );
  return { ...draft, images, prompt_orchestrator_version: VERSION };
}

/** Tells the prompt that an image would get now, without its text. */
export function currentPrompts(
  draft: DraftSources,
  product: PlannedProduct,
): (slot: ImageSlot) => CompactPrompt {
  const promptOf = imagePrompts(draft, product);
  return slot => compact(promptOf(slot));
}

/** The same with the whole prompt. What all images share is prepared once. */
export function imagePrompts(
  draft: DraftSources,
  product: PlannedProduct,
): (slot: ImageSlot) => PromptBundle {
  const input = promptProduct(promptInput(draft, product));
  const photosFor = photosForImages(draft, product.sources);
  const capability = capabilityFor(PROTOCOL);
  return slot => buildPrompt(buildContext({ input, slot, references: photosFor(slot), capability }));
}

/** Only what was ordered earlier may lack some of it. */
function promptInput(
  { image_system_version, style_references }: DraftSources,
  product: PlannedProduct,
): Required<Omit<PromptInput, 'image_system_version' | 'direction' | 'copy_content_pool'>> & PromptInput {
  return {
    image_system_version,
    style_references,
    name: nameOf(product),
    form: product.form,
    facts: factsOf(product),
    selling_points: adoptedSellingPoints(product),
    audiences: adoptedAudiences(product),
    description: descriptionOf(product),
    direction: product.preparation.direction,
  };
}

function compact(bundle: PromptBundle): CompactPrompt {
  const { prompt_digest, orchestrator_version, strategy, dependency_refs, provider_budget } = bundle;
  return {
    prompt_digest,
    prompt_chars: provider_budget.final_chars,
    orchestrator_version,
    strategy,
    dependency_refs,
  };
}
