import type { Attachment } from '../../../contract/attachments.ts';
import type { DraftSku } from '../../../contract/drafts.ts';
import { asList, asText, isRecord } from '../../../contract/payload.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { same } from '../digests.ts';
import { photosOf, readAttachment } from '../files.ts';
import type { Preparation, ProductDraft, ProductJob } from '../record.ts';
import { skuRefKey } from '../sop-product-intake/map-to-job.ts';
import { type CheckedRequest, isQuantity, isUnit, normalizedInput } from '../sop-product-intake/request.ts';
import { isPhotoRole } from '../sop-product-intake/roles.ts';

/**
 * Of the photos and SKUs that are recognised. What was recognised holds as long as this is the same. When the seller has
 * marked a photo since, the answers of the model are still good: putting them together again costs nothing.
 */
export function sourceDigest({ preparation }: ProductJob, { form }: ProductDraft): string {
  return canonicalDigest({
    images: photosOf(preparation).map(({ asset_id, sha256, role, sku_ids }) => {
      return { asset_id, sha256, role, sku_ids };
    }),
    skus: form.skus.map(intakeSku).map(({ source_origin, ...sku }) => Object.values(sku)),
  });
}

/** What the model gets. Fails when it couldn't use it. */
export async function intakeInput(
  root: string,
  job: ProductJob,
  draft: ProductDraft,
  request_id: string,
): Promise<CheckedRequest> {
  const { id, preparation } = job;
  const images = photosOf(preparation).map(photo => ({
    ...photo,
    ...sellersChoices(photo, job, draft),
    ref_key: photo.asset_id,
    data: async () => (await readAttachment(root, id, photo)).toString('base64'),
  }));
  const skus = draft.form.skus.map(intakeSku);
  const request = await normalizedInput({ request_id, images, skus, text: textAbout(preparation) });
  // A new name or another confirmed fact changes nothing about what the photos show.
  return { ...request, product: id, subject: id };
}

/** Whether the seller has chosen the role and the SKUs of a photo. An earlier guess counts only once it is confirmed. */
function sellersChoices(photo: Attachment, { preparation }: ProductJob, { form }: ProductDraft) {
  const { sha256, role, sku_ids = [] } = photo;
  const guesses = asList(preparation.options.image_intake?.images)
    .filter(isRecord)
    .filter(image => image.sha256 === sha256 && image.confirmed !== true);
  const roleGuessed = guesses.some(image => !image.manual_override && image.role_candidate === role);
  const skusGuessed = guesses.some(image => !image.sku_manual_override && same(image.sku_ids, sku_ids));
  return {
    manual_override: isPhotoRole(role) && !roleGuessed,
    // Links to SKUs that were removed since don't count.
    sku_manual_override: form.skus.some(({ id }) => sku_ids.includes(id)) && !skusGuessed,
  };
}

/** The texts of a SKU stand for what its source doesn't tell. Whatever the model couldn't use counts as missing. */
function intakeSku(sku: DraftSku, index: number) {
  const quantity = Number(asText(sku.source_quantity));
  return {
    ref_key: skuRefKey(sku, index),
    id: sku.id,
    source_template_row: asText(sku.source_template_row),
    source_origin: asText(sku.source_origin),
    source_specification: asText(sku.source_specification) || asText(sku.value1),
    source_quantity: isQuantity(quantity) ? quantity : null,
    source_unit: [sku.source_unit, sku.value2].find(isUnit)?.trim() ?? '',
  };
}

function textAbout({ name, source, facts }: Preparation): string {
  const confirmed = facts.filter(({ status }) => status === 'confirmed');
  const texts = [name, source, confirmed.map(({ field, value }) => `${field}:${value}`).join('；')];
  return texts.filter(Boolean).join('\n');
}
