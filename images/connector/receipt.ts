import { isDrawnHere } from '../../contract/images/costs.ts';
import type { AcceptanceTexts } from '../../contract/images/decisions.ts';
import type { SlotReview } from '../../contract/images/reviews.ts';
import type {
  DeliveredAsset,
  ImageReview,
  ProductionInput,
  ProductionRequest,
  ReviewEntry,
} from '../../contract/products/orders.ts';
import { writtenDigest } from '../../platform/digest.ts';
import { sourceImages } from '../design/photos/sop-source-images.ts';
import { create as createLineage } from '../plans/sop-image-lineage.ts';
import { certificates } from './certificates.ts';
import { slotBinding } from './image-purpose.ts';
import { plannedImage } from './image-state.ts';
import { photosFor } from './photos-for-image.ts';
import type { ConnectorPlan, MadeSlot } from './plan-fields.ts';
import { partReceipts } from './scenes-and-backgrounds/part-receipts.ts';

/** The parts of an order that its receipt repeats: the images were made for exactly these. */
const REPEATED = [
  'image_system_version',
  'image_content_version',
  'count_contract',
  'design_qa_version',
  'visual_dna',
  'director',
  'style_references',
  'image_support',
  'style_profiles',
] as const satisfies (keyof ProductionInput)[];

/** Where the images of a plan are delivered to. The same plan has the same one. */
export function receiptId({ id }: Pick<ConnectorPlan, 'id'>): string {
  return `connector-${id}`;
}

/** All images of a plan for its product, each with the proof of where it comes from. The same images give the same receipt. */
export async function receiptFor(
  plan: ConnectorPlan,
  request: ProductionRequest,
  { evidence, ai_label_evidence }: AcceptanceTexts,
): Promise<Record<string, unknown>> {
  const { job_id, builder_id, request_id, input_revision, input_digest, producer } = plan;
  const slots = plan.slots as MadeSlot[];
  const visual_evidence = `${evidence}；${ai_label_evidence}`;
  return {
    job_id,
    builder_id,
    request_id,
    input_revision,
    input_digest,
    producer,
    receipt_id: receiptId(plan),
    evidence: [evidence, replacementsOf(plan)].filter(Boolean).join('；替换的图片：'),
    ...Object.fromEntries(REPEATED.map(part => [part, request.input[part]])),
    prompt_orchestrator_version: plan.prompt_orchestrator_version,
    model_info: plan.model_info,
    license_registry_binding: plan.license_registry_binding,
    ...(plan.v2 && { set_qa: plan.set_qa, planned_slots: slots.map(plannedSlot) }),
    assets: [
      ...slots.map(slot => delivered(slot, request.input, visual_evidence)),
      ...(await certificates(plan, request, evidence)),
    ],
  };
}

function delivered(slot: MadeSlot, input: ProductionInput, visual_evidence: string): DeliveredAsset {
  const { review, sku_ids } = slot;
  const asset = { ...slot.asset, ...partReceipts(slot) };
  return {
    ...asset,
    ...(sku_ids.length > 0 && { sku_ids }),
    lineage: createLineage({ ...slot, reference_ids: photosOf(slot, input) }, asset, sourceImages(input)),
    ...(review && isDrawnHere(slot.production) && checksOf(slot, review)),
    visual_checked: true,
    visual_evidence,
  };
}

/** An image that nobody has planned doesn't name its photos. It is made from all of the product, or compared with them. */
function photosOf(slot: MadeSlot, input: ProductionInput): string[] {
  if (slot.reference_ids.length > 0) return slot.reference_ids;
  return photosFor(plannedImage(slot), input).map(({ asset_id }) => asset_id);
}

/** The product compares these with the images that templates draw. */
function checksOf({ image_type }: MadeSlot, review: SlotReview): Partial<DeliveredAsset> {
  const { passed, anchor_verified, asset_sha256 } = review;
  const result: ImageReview = { passed, anchor_verified, asset_sha256 };
  const journal: ReviewEntry = { status: 'completed', output_sha256: asset_sha256, result };
  return image_type === 'typed_detail'
    ? { detail_quality_review: result, detail_quality_journal: journal }
    : { local_quality_review: result, local_quality_journal: journal };
}

/** How an image was designed, made and checked. */
function plannedSlot(slot: MadeSlot) {
  const { id: slot_id, kind, recipe, prompt_bundle, attempt, review } = slot;
  return {
    slot_id,
    kind,
    ...slotBinding(slot),
    design_digest: writtenDigest(recipe?.design),
    prompt_digest: prompt_bundle?.prompt_digest ?? null,
    fingerprint: prompt_bundle?.planned?.fingerprint ?? null,
    attempt: attempt ?? null,
    provider: attempt?.provider ?? null,
    model: attempt?.model ?? null,
    quality_review: review ?? null,
  };
}

function replacementsOf({ local_replacements = [] }: ConnectorPlan): string {
  return local_replacements
    .filter(({ status }) => status === 'completed')
    .map(({ decision_id, slot_id, old_sha256, new_sha256 }) =>
      [decision_id, slot_id, `${old_sha256}->${new_sha256}`].join(':'),
    )
    .join('；');
}
