import type { DraftSku } from '../../../contract/drafts.ts';
import { asText } from '../../../contract/payload.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { materialsOf, photosOf } from '../files.ts';
import type { Preparation, ProductDraft, ProductJob } from '../record.ts';
import { type CheckedRequest, LONGEST_UNIT, normalizedInput } from '../sop-product-intake/request.ts';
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
  { form }: ProductDraft,
  request_id: string,
): Promise<CheckedRequest> {
  const images = photosOf(job.preparation).map(photo => ({
    ...photo,
    ref_key: photo.asset_id,
    manual_override: isPhotoRole(photo.role),
    async data() {
      const [material] = await materialsOf(root, { id: job.id, preparation: { attachments: [photo] } });
      return material?.data_url.split(',')[1];
    },
  }));
  const skus = form.skus.map(intakeSku);
  const request = await normalizedInput({ request_id, images, skus, text: textAbout(job.preparation) });
  // A new name or another confirmed fact changes nothing about what the photos show.
  return { ...request, subject: job.id };
}

/** The texts of a SKU stand for what its source doesn't tell. The second one can be too long for a unit. */
function intakeSku(sku: DraftSku) {
  const value2 = asText(sku.value2).trim();
  return {
    ref_key: sku.id,
    id: sku.id,
    source_template_row: asText(sku.source_template_row),
    source_origin: asText(sku.source_origin),
    source_specification: asText(sku.source_specification) || asText(sku.value1),
    source_quantity: Number(asText(sku.source_quantity)) || null,
    source_unit: asText(sku.source_unit) || (value2.length > LONGEST_UNIT ? '' : value2),
  };
}

function textAbout({ name, source, facts }: Preparation): string {
  const confirmed = facts.filter(({ status }) => status === 'confirmed');
  const texts = [name, source, confirmed.map(({ field, value }) => `${field}:${value}`).join('；')];
  return texts.filter(Boolean).join('\n');
}
