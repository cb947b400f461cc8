import { stat } from 'node:fs/promises';
import type { DraftSku } from '../../../contract/drafts.ts';
import { asText } from '../../../contract/payload.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { attachmentPath, jobFolder, materialsOf, photosOf } from '../files.ts';
import type { Preparation, ProductDraft, ProductJob } from '../record.ts';
import {
  type CheckedRequest,
  LONGEST_UNIT,
  normalizedInput,
  requireFewPhotos,
} from '../sop-product-intake/request.ts';

/** Of the photos and SKUs that are recognised. What was recognised holds as long as this is the same. */
export function sourceDigest({ preparation }: ProductJob, { form }: ProductDraft): string {
  return canonicalDigest({
    images: photosOf(preparation).map(({ asset_id, sha256 }) => [asset_id, sha256]),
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
  const folder = jobFolder(root, job.id);
  const files = photosOf(job.preparation).map(photo => stat(attachmentPath(folder, photo)));
  // Reading photos takes several times their size in memory. So too many aren't read at all.
  requireFewPhotos((await Promise.all(files)).map(({ size }) => size));

  const photos = await materialsOf(root, job);
  const images = photos.map(({ asset_id, data_url, ...photo }) => ({
    ...photo,
    ref_key: asset_id,
    data: data_url.slice(data_url.indexOf(',') + 1),
  }));
  return normalizedInput({
    request_id,
    images,
    skus: form.skus.map(intakeSku),
    text: textAbout(job.preparation),
  });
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
