/*
 * Puts one recognition together as a receipt: the checked request, the photos as they were seen,
 * and the answers about photos and SKUs. Roles, appearance and relations come from the photos,
 * while attempts, failure and usage are counted over all answers together. SKU values, warnings
 * and billing are worked out by the imported functions from the same inputs.
 */
import type { Finding, IntakeReceipt } from '../../../contract/products/photo-recognition.ts';
import { billingOf } from './billing.ts';
import type { Answered, SeenPhoto } from './choose-main-photo.ts';
import type { CheckedRequest } from './request.ts';
import { skuCandidates } from './sku-candidates.ts';
import { warningsAbout } from './warnings.ts';

export function createReceipt(
  request: CheckedRequest,
  photos: SeenPhoto[],
  aboutPhotos: Answered[],
  aboutSkus: Answered,
): IntakeReceipt {
  const images = photos.map(({ image }) => image);
  const said = aboutSkus.answer;
  // The photos' answers come first, so `model_info` is taken from the SKU answer only if none of
  // them has one.
  const answers = [...aboutPhotos, aboutSkus];
  // One failed question is enough to mark the whole receipt as failed and to ask for a retry.
  const failed = answers.some(({ error }) => error !== null);
  // Photos in other roles, such as `unused`, add nothing to the product's appearance and
  // relations.
  const product = photos.filter(({ image }) => image.role_candidate.startsWith('product_'));
  const appearances = product.map(({ metadata }) => metadata.appearance);
  const relations = product.map(({ metadata }) => metadata.relations);
  return {
    schema_version: 1,
    status: 'preview',
    request_id: request.request_id,
    request_digest: request.request_digest,
    images,
    primary_candidates: images.flatMap(image =>
      image.role_candidate === 'product_primary' ? image.ref_key : [],
    ),
    image_metadata_candidates: Object.fromEntries(
      photos.map(({ image, metadata }) => [image.ref_key, metadata]),
    ),
    sku_candidates: skuCandidates(request.skus, photos, said),
    appearance: {
      status: 'pending',
      value: appearances.flatMap(({ value }) => value || []).join('；'),
      reason: firstReason(appearances),
    },
    relations: {
      status: 'pending',
      value: [...new Set(relations.flatMap(({ value }) => value))],
      reason: firstReason(relations),
    },
    model_info: answers.map(({ answer }) => answer.model_info).find(Boolean) ?? null,
    warnings: warningsAbout(photos, request.skus, failed, aboutSkus.error),
    attempts: answers.filter(({ outcome }) => outcome !== 'free').length,
    model_calls: answers.filter(({ outcome }) => outcome === 'answered').length,
    usage: said.usage ?? null,
    billing: billingOf(photos, answers, aboutSkus),
    usage_status: answers.every(({ answer }) => answer.usage) ? 'reported' : 'incomplete',
    batch_stopped: aboutPhotos.some(({ outcome }) => outcome === 'overdue'),
    failed,
    retry_required: failed,
  };
}

/** Why a value is missing. */
function firstReason(findings: Finding<string | string[]>[]): string {
  // The length check serves texts and lists alike. A reason can stand beside a value: if one photo
  // yields "red" and the next an empty text, the receipt has "red" and the second photo's reason.
  return findings.find(({ value }) => value.length === 0)?.reason ?? '';
}
