/*
 * Compares the receipt of designed images with the order that they were made from, going from the
 * whole to the single image. The plan itself is validated first, then the parts that the receipt
 * repeats and the verdict on the set, and last the design record of each image, found by its slot
 * id. The first mismatch throws a refusal, and a normal return means that everything matched.
 */
import type { Payload } from '../../../../../contract/commands/index.ts';
import type { ImageSlot } from '../../../../../contract/images/planned-image.ts';
import { asList, isRecord } from '../../../../../contract/payload.ts';
import type { ProductionInput } from '../../../../../contract/products/orders.ts';
import type { PlanningContext } from '../../../../../images/design/planning-context.ts';
import { validateBundle } from '../../../../../images/design/sop-image-director/index.ts';
import { writtenDigest } from '../../../../../platform/digest.ts';
import { refuse } from '../../../../../platform/refusal.ts';
import {
  has,
  hasPassed,
  nameOf,
  type PlannedImage,
  type RepeatedParts,
  requireSameParts,
} from './planned-order.ts';

const OTHER_VERSION = 'V2 图片回执版本标识与冻结请求不一致';

/**
 * Compared from top to bottom, so the first part that differs decides the message. The three
 * versions share one text, which doesn't tell them apart.
 */
const SUITE_PARTS: RepeatedParts = [
  ['image_system_version', OTHER_VERSION],
  ['image_content_version', OTHER_VERSION],
  ['design_qa_version', OTHER_VERSION],
  ['count_contract', 'V2 图片回执数量合同与冻结请求不一致'],
  ['visual_dna', 'V2 图片回执视觉DNA与冻结请求不一致'],
  ['director', 'V2 图片回执整套设计说明与冻结请求不一致'],
];

/** What an image is for. Reviewers were told the same. */
const TASK = [
  'role',
  'role_label',
  'image_type',
  'persuasion_stage',
  'main_decision_task',
  'visual_dna_id',
] as const;

/** Fails when images weren't made by the designs of their order, or when one didn't pass its review. */
export function requireDesigned(
  receipt: Payload,
  order: ProductionInput,
  images: PlannedImage[],
  context: PlanningContext,
): void {
  const { count_contract, design_qa_version } = order;
  // The versions are fixed here because requirePlanned comes this way only for content version 3.
  const suite = {
    image_system_version: 2,
    image_content_version: 3,
    images: images.map(({ slot }) => slot),
    count_contract,
  } as const;
  validateBundle(suite, context);
  requireSameParts(receipt, order, SUITE_PARTS);
  if (!has(receipt.set_qa, { status: 'passed' })) throw refuse('整套图片尚未通过复核');
  // Records with the same slot_id fall together, and the last one stays. For three images, the
  // records a, b, b leave two entries and are refused by the count below.
  const made = new Map(
    asList(receipt.planned_slots)
      .filter(isRecord)
      .map(slot => [slot.slot_id, slot]),
  );
  if (made.size !== images.length) throw refuse('图片回执的设计记录与图片计划不一致');
  for (const { slot, image } of images) {
    const record = made.get(slot.id);
    // A slot without a record fails here too, since has is false for anything that isn't a record.
    // So equal counts with a foreign id among them don't get through.
    if (!has(record, { design_digest: writtenDigest(slot.recipe?.design) }))
      throw refuse(`图片不是按已采用的设计制作的：${nameOf(image)}`);
    // The review must name the digest of the delivered image, so one that was made for another
    // image doesn't count.
    if (!hasPassed(record?.quality_review, image.sha256)) throw refuse(`图片尚未通过复核：${nameOf(image)}`);
    if (design_qa_version === 2) requireTask(slot, record ?? {}, nameOf(image));
  }
}

/** Fails when an image was made or reviewed for another task than the planned one. */
function requireTask(slot: ImageSlot, { quality_review, ...record }: Payload, name: string): void {
  // All six values must agree. One that is missing in the plan matches null in the record, but not
  // another value.
  if (!has(record, Object.fromEntries(TASK.map(key => [key, slot[key]]))))
    throw refuse(`图片的用途与已采用的设计不一致：${name}`);
  const observed = asList(isRecord(quality_review) && quality_review.observed);
  const { role: observed_role_id, image_type: observed_image_type } = slot;
  // The length is checked because every is true for an empty list. A single observation of another
  // role or type is enough to refuse the image.
  if (observed.length === 0 || !observed.every(one => has(one, { observed_role_id, observed_image_type })))
    throw refuse(`复核看到的图片用途与设计不一致：${name}`);
}
