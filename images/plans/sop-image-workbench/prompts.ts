import type { ImageDraft } from '../../../contract/image-plans.ts';
import type { CompactPrompt, ImageSlot, PromptBundle } from '../../../contract/image-suite.ts';
import {
  buildContext,
  buildPrompt,
  promptProduct,
  VERSION,
} from '../../design/sop-image-prompt-orchestrator/index.ts';
import { capabilityFor } from '../../providers/sop-image-capabilities.ts';
import {
  audiencesOf,
  descriptionOf,
  factsOf,
  nameOf,
  type PlannedProduct,
  sellingPointsOf,
} from '../planned-product.ts';
import { type DraftSources, slotReferences } from './sources.ts';

/** Plans are made before the seller chooses a service for images. So the prompts have to fit the usual one. */
const PROTOCOL = 'ark_seedream_5_flash';

/** What the prompts of a draft's images are made from, beside the images. */
export type PromptedDraft = DraftSources &
  Pick<ImageDraft, 'count_contract' | 'design_qa_version' | 'visual_dna'>;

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
  const images = draft.images.map(slot =>
    ids && !ids.includes(slot.id) ? slot : { ...slot, prompt_bundle: promptOf(slot) },
  );
  return { ...draft, images, prompt_orchestrator_version: VERSION };
}

/** Tells the prompt that an image would get now. What all images share is prepared once. */
export function currentPrompts(
  draft: PromptedDraft,
  product: PlannedProduct,
): (slot: ImageSlot) => CompactPrompt {
  const input = promptProduct(promptInput(draft, product));
  const references = slotReferences(draft, product.sources);
  const capability = capabilityFor(PROTOCOL);
  return slot => {
    const context = buildContext({ input, slot, references: references(slot), capability });
    return compact(buildPrompt(context), slot);
  };
}

function promptInput(draft: PromptedDraft, product: PlannedProduct) {
  const { preparation, form } = product;
  const { image_system_version, count_contract, design_qa_version, visual_dna, style_references } = draft;
  const { title, description, selling_points, audiences, sku_copy } = preparation.copy_skills ?? {};
  return {
    name: nameOf(product),
    description: descriptionOf(product),
    direction: preparation.direction ?? '',
    facts: factsOf(product),
    form,
    ...{ image_system_version, count_contract, design_qa_version, visual_dna, style_references },
    copy_content_pool: {
      title: title?.adopted ?? null,
      description: description?.adopted ?? null,
      selling_points: selling_points?.adopted ?? null,
      audiences: audiences?.adopted ?? null,
      sku_copy: sku_copy?.adopted ?? null,
    },
    selling_points: sellingPointsOf(product),
    audiences: audiencesOf(product),
  };
}

/** Without the texts, and without what the image or another field of the bundle says already. */
function compact(bundle: PromptBundle, { recipe }: ImageSlot): CompactPrompt {
  const {
    prompt,
    base_prompt: _base,
    source_refs: _sources,
    compaction_evidence: _evidence,
    planned,
    design: _design,
    visual_dna: _dna,
    ...rest
  } = bundle;
  return {
    ...rest,
    prompt_chars: [...prompt].length,
    ...(planned && { design_digest: recipe?.design_digest, notice: planned.disclosure }),
  };
}
