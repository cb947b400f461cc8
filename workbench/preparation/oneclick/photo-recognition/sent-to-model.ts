import type { DraftSku } from '../../../../contract/listings/drafts.ts';
import { asList, asText, isRecord } from '../../../../contract/payload.ts';
import type { Attachment } from '../../../../contract/products/attachments.ts';
import {
  type IntakeSku,
  isQuantity,
  isUnit,
  type StoredIntake,
} from '../../../../contract/products/photo-recognition.ts';
import { isPhotoRole } from '../../../../images/design/photos/photo-role-ranks.ts';
import { canonicalDigest, same } from '../../../../platform/digest.ts';
import { photosOf, readAttachedPhoto } from '../../files/photos-for-images.ts';
import type { Preparation, ProductDraft, ProductJob } from '../../record.ts';
import { type CheckedRequest, normalizedInput } from '../../sop-product-intake/request.ts';
import { skuRefKey } from '../../sop-product-intake/sku-names.ts';

/**
 * Of the photos and SKUs that are recognised. What was recognised holds as long as this is the same. When the seller has
 * marked a photo since, the answers of the model are still good: putting them together again costs nothing.
 */
export function sourceDigest(job: ProductJob, draft: Pick<ProductDraft, 'form'>): string {
  const { form } = draft;
  return canonicalDigest({
    images: usedPhotos(job, draft).map(({ asset_id, sha256, role, sku_ids }) => {
      return { asset_id, sha256, role, sku_ids };
    }),
    skus: form.skus.map(intakeSku).map(sku => Object.values(sku)),
  });
}

/** The last result, as long as the product's photos and SKUs are those that it is about. */
export function currentResult({ options }: Preparation, source_digest: string): StoredIntake | undefined {
  const { oneclick_intake_receipt: stored } = options;
  const holds = stored && [stored.source_digest, stored.confirmed_digest].includes(source_digest);
  return holds ? { ...stored, source_digest } : undefined;
}

/** What the model gets. Fails when it couldn't use it. */
export async function intakeInput(
  root: string,
  job: ProductJob,
  draft: ProductDraft,
  request_id: string,
): Promise<CheckedRequest> {
  const { id, preparation } = job;
  const images = usedPhotos(job, draft).map(photo => ({
    ...photo,
    ...sellersChoices(photo, job, draft),
    ref_key: photo.asset_id,
    data: async () => (await readAttachedPhoto(root, id, photo)).bytes.toString('base64'),
  }));
  const skus = draft.form.skus.map(intakeSku);
  const sent = { request_id, images, skus, text: textAbout(preparation) };
  const request = await normalizedInput(sent, '；不需要的照片，可以把用途改为“不用这张”');
  // A new name or another confirmed fact changes nothing about what the photos show.
  return { ...request, product: id, subject: id };
}

/** The photos, without those that the seller doesn't want to use. */
function usedPhotos(job: ProductJob, draft: Pick<ProductDraft, 'form'>) {
  return photosOf(job.preparation).filter(
    photo => photo.role !== 'unused' || !sellersChoices(photo, job, draft).manual_override,
  );
}

/** Whether the seller has chosen the role and the SKUs of a photo. An earlier guess counts only once it is confirmed. */
function sellersChoices(
  photo: Attachment,
  { preparation }: ProductJob,
  { form }: Pick<ProductDraft, 'form'>,
) {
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
function intakeSku(sku: DraftSku, index: number): Omit<IntakeSku, 'source_origin' | 'title_context'> {
  const quantity = Number(asText(sku.source_quantity));
  return {
    ref_key: skuRefKey(sku, index),
    id: sku.id,
    source_template_row: asText(sku.source_template_row),
    source_specification: asText(sku.source_specification) || asText(sku.value1),
    source_quantity: isQuantity(quantity) ? quantity : null,
    // A template leaves the unit empty. Its second text is no unit but says how many pieces there are.
    source_unit: sku.source_unit === '' ? '' : ([sku.source_unit, sku.value2].find(isUnit)?.trim() ?? ''),
  };
}

function textAbout({ name, source, facts }: Preparation): string {
  const confirmed = facts.filter(({ status }) => status === 'confirmed');
  const texts = [name, source, confirmed.map(({ field, value }) => `${field}:${value}`).join('；')];
  return texts.filter(Boolean).join('\n');
}
