import { readFile } from 'node:fs/promises';
import { asList, asText, isRecord } from '../../../contract/payload.ts';
import type { IntakeReceipt } from '../../../contract/products/photo-recognition.ts';
import { handedPhotoPath } from '../files/photos-of-new-product.ts';
import { openModel, type Surroundings } from './ask-model.ts';
import { type AnsweredPhoto, seenPhotos } from './choose-main-photo.ts';
import { issueReceipt } from './issued-receipts.ts';
import { createReceipt } from './receipt.ts';
import { type CheckedRequest, normalizedInput, type SentRequest } from './request.ts';

export { verifyEntryReceipt } from './issued-receipts.ts';

export type ProductIntake = ReturnType<typeof create>;

/**
 * Recognises what a product's photos show and what is known about its SKUs. Nothing of it is true until the seller has
 * confirmed it.
 */
export function create(surroundings: Surroundings) {
  const model = openModel(surroundings);
  return { recognize, recognizeChecked };

  async function recognize(request: SentRequest): Promise<IntakeReceipt> {
    const images = asList(request.images).map(image => withContent(surroundings.root, request, image));
    return recognizeChecked(await normalizedInput({ ...request, images }));
  }

  async function recognizeChecked(request: CheckedRequest): Promise<IntakeReceipt> {
    const { images, subject, text, skus } = request;
    const ask = model.begin(request);
    // An answer about a photo holds while these are the same. Quantities and units say nothing about what it shows.
    const names = skus.map(({ ref_key, source_specification }) => [ref_key, source_specification]);
    const answered: AnsweredPhoto[] = [];
    for (const photo of images) {
      const { ref_key, name, sha256, dimensions } = photo;
      const question = { mode: 'image', sha256, subject, names };
      const order = async () => {
        const image = { ref_key, name, ...(await photo.read()), sha256, dimensions };
        return { mode: 'image' as const, image, text, skus };
      };
      answered.push({ photo, ...(await ask(question, order)) });
    }

    const photos = seenPhotos(answered, skus);
    const question = { mode: 'text', sha256s: images.map(({ sha256 }) => sha256), text, skus };
    const order = async () => ({
      mode: 'text' as const,
      text,
      skus,
      images: photos.map(({ image: { ref_key, sha256, role_candidate, sku_ref_keys } }) => ({
        ref_key,
        sha256,
        role: role_candidate,
        sku_ids: sku_ref_keys,
      })),
    });
    const aboutSkus = await ask(question, order);
    return issueReceipt(createReceipt(request, photos, answered, aboutSkus));
  }
}

/** A photo that was handed over before is read when it is needed. */
function withContent(root: string, { request_id }: SentRequest, image: unknown): unknown {
  if (!isRecord(image) || image.data !== undefined || !image.sha256) return image;
  const read = async () =>
    readFile(await handedPhotoPath(root, asText(request_id), asText(image.sha256)), 'base64');
  return { ...image, data: read };
}
