import type { ImageDraft, PlannedImages } from '../../../contract/images/plan-draft.ts';
import type { ProductPlan } from '../../../contract/products/plan.ts';
import { numbered } from '../../design/sop-image-content-v2/index.ts';
import { only } from '../fields.ts';
import { deliveredContract } from './removed-images.ts';
import { withDetailItems } from './summary.ts';

/** The plan with the images of a draft. What these images don't have doesn't stay from the old ones. */
export function withDraftImages(plan: ProductPlan, draft: ImageDraft): ProductPlan {
  return withDetailItems({ ...withoutImages(plan), ...plannedImages(draft) });
}

/** The plan without its images, and without all that they are designed and made from. */
export function withoutImages(plan: ProductPlan): ProductPlan {
  const {
    images: _images,
    count_contract: _contract,
    design_qa_version: _review,
    detail_plan: _details,
    image_support: _support,
    visual_dna: _dna,
    director: _director,
    image_system_version: _system,
    image_content_version: _content,
    style_references: _styles,
    image_draft_version_id: _version,
    image_draft_revision: _revision,
    image_draft_sources: _sources,
    source_images: _photos,
    product_anchor_images: _anchors,
    style_reference_images: _references,
    ...rest
  } = plan;
  return rest;
}

type HandedOver = Required<
  Pick<PlannedImages, 'image_draft_version_id' | 'image_draft_revision' | 'image_draft_sources'>
>;

function plannedImages(draft: ImageDraft): PlannedImages {
  const { images, style_references, version_id, revision, source_bindings } = draft;
  const count_contract = deliveredContract(draft);
  return {
    // The seller may have moved and removed some. What is delivered is found by its number.
    images: numbered(images),
    style_references,
    ...(count_contract &&
      ({ count_contract, ...only(draft, ['design_qa_version']) } satisfies PlannedImages)),
    ...only(draft, [
      'detail_plan',
      'image_support',
      'image_system_version',
      'visual_dna',
      'director',
      'image_content_version',
    ]),
    // Only a draft that was handed over stays as it is, with its photos.
    ...(version_id &&
      ({
        image_draft_version_id: version_id,
        image_draft_revision: revision,
        image_draft_sources: source_bindings,
      } satisfies HandedOver)),
  };
}
