import type { DraftSku } from '../../../../../contract/listings/drafts.ts';
import { asText, isRecord } from '../../../../../contract/payload.ts';
import type { Attachment } from '../../../../../contract/products/attachments.ts';
import {
  INTAKE_VALUES,
  type IntakeCandidate,
  type IntakeValue,
} from '../../../../../contract/products/photo-recognition.ts';
import { showsProduct } from '../../../../../contract/products/photos.ts';
import type { PlannedJob } from '../../../open-product/index.ts';

/** A SKU with what was recognised about it when the product was taken in. */
export interface SkuLine {
  key: string;
  /** Missing as long as the SKU was recognised, but isn't in the product. */
  sku?: DraftSku;
  candidate?: IntakeCandidate;
  /** As the seller sees them; empty when nobody knows them. */
  values: Record<IntakeValue, string>;
  /** The values that no person has entered or confirmed. */
  inferred: IntakeValue[];
  /** The photo in which the pieces are counted. */
  photo?: Attachment;
}

/** Who has entered a value, when it wasn't a guess. */
const PEOPLE = ['excel', 'manual', 'user'];

function candidateKey({ ref_key, id }: IntakeCandidate): string {
  return ref_key || id || '';
}

/**
 * The SKUs in their own order, and then those that were only recognised. One that has the id of a SKU was in the product: the
 * seller has removed it since.
 */
export function skuLines(job: PlannedJob): SkuLine[] {
  const { skus = [] } = job.form;
  const candidates = job.preparation.options?.image_intake?.sku_candidates ?? [];
  const found = candidates.map(candidate => ({ candidate, sku: skus.find(sku => isAbout(candidate, sku)) }));
  return [
    ...skus.map(sku => lineOf(job, sku, found.find(entry => entry.sku === sku)?.candidate)),
    ...found
      .filter(({ candidate, sku }) => !sku && !candidate.id)
      .map(({ candidate }) => lineOf(job, undefined, candidate)),
  ];
}

function isAbout(candidate: IntakeCandidate, { id, source_template_row }: DraftSku): boolean {
  const row = asText(source_template_row);
  return (
    id === candidate.id ||
    id === candidate.ref_key ||
    (row !== '' && row === asText(candidate.source_template_row))
  );
}

function lineOf(
  job: PlannedJob,
  sku?: DraftSku,
  candidate: IntakeCandidate | undefined = undefined,
): SkuLine {
  const known = Object.fromEntries(
    INTAKE_VALUES.map(field => [field, candidate ? recognised(candidate[field]) : '']),
  ) as SkuLine['values'];
  // What the product says may have been changed in its table of SKUs since.
  const own = (field: IntakeValue & keyof DraftSku) => asText(sku?.[field]) || known[field];
  const values = {
    ...known,
    source_specification: own('source_specification') || asText(sku?.value1),
    source_quantity: own('source_quantity'),
    source_unit: own('source_unit'),
  };
  const isInferred = (field: IntakeValue) =>
    candidate !== undefined &&
    !candidate.confirmed &&
    known[field] !== '' &&
    known[field] === values[field] &&
    !PEOPLE.includes(sourceOf(candidate[field]));
  return {
    key: (candidate && candidateKey(candidate)) || sku?.id || '',
    sku,
    candidate,
    values,
    inferred: INTAKE_VALUES.filter(isInferred),
    photo: candidate && photoOf(job, candidate, sku),
  };
}

function recognised(value: IntakeCandidate[IntakeValue]): string {
  return asText(isRecord(value) ? value.value : value);
}

function sourceOf(value: IntakeCandidate[IntakeValue]): string {
  return isRecord(value) ? asText(value.source) : '';
}

/** The photo in which the SKU was recognised, or else one of the SKU, or else the main photo. */
function photoOf(
  { preparation }: PlannedJob,
  { matched_image_ref }: IntakeCandidate,
  sku: DraftSku | undefined,
): Attachment | undefined {
  const { attachments = [], options } = preparation;
  const image = options?.image_intake?.images?.find(
    ({ ref_key, asset_id }) => ref_key === matched_image_ref && asset_id,
  );
  return (
    attachments.find(photo => image && [photo.id, photo.asset_id].includes(image.asset_id)) ??
    attachments.find(({ sku_ids }) => sku && sku_ids?.includes(sku.id)) ??
    attachments.find(({ role }) => role === 'product_primary')
  );
}

/** Whether pieces can be counted in a photo. */
export function isCountable(photo: Attachment | undefined): photo is Attachment {
  return photo?.dimensions !== undefined && showsProduct(photo);
}
