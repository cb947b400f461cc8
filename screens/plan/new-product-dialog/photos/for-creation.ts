import type { IntakeReceipt } from '../../../../contract/products/photo-recognition.ts';
import type { PlanStart } from '../../../../contract/products/plan-start.ts';
import type { IntakeSkuRow } from '../new-product-skus.ts';
import type { PhotosState } from './index.ts';
import { type IntakePhoto, skusOf } from './photo-role-and-skus.ts';
import { lookByPhoto, lookOf, withConfirmation } from './product-look.ts';

/** What a new product is created with. */
export interface PhotosForCreation
  extends Pick<PlanStart, 'attachments' | 'intake_receipt' | 'confirmed_params'> {
  request_digest?: string;
}

export function photosForCreation(state: PhotosState, skus: readonly IntakeSkuRow[]): PhotosForCreation {
  const photos = state.photos.map(photo => ({ ...photo, sku_ids: skusOf(photo) }));
  const receipt = state.receipt && isAbout(state.receipt, photos, skus) ? state.receipt : undefined;
  const areRolesConfirmed = state.confirmedRoles === rolesText(state);
  const isLookConfirmed = state.confirmedLook === lookText(state);
  return {
    attachments: photos.map(({ handed, size, otherNames, template, named_skus, ...notes }) => ({
      ...notes,
      sha256: handed?.sha256,
    })),
    intake_receipt: receipt,
    request_digest: receipt?.request_digest,
    confirmed_params: {
      image_roles: photos.map(({ handed, size, name, otherNames, template, named_skus, ...choice }) => ({
        ...choice,
        confirmed: areRolesConfirmed,
      })),
      product_metadata: withConfirmation(lookOf(state), isLookConfirmed),
      appearance_relations: lookByPhoto(state, isLookConfirmed),
    },
  };
}

/**
 * Only a receipt about exactly these photos and SKUs can be handed in. The seller's texts may have changed since: what the
 * photos show is still better than nothing.
 */
function isAbout(
  { images, sku_candidates }: IntakeReceipt,
  photos: readonly IntakePhoto[],
  skus: readonly IntakeSkuRow[],
): boolean {
  const keys = (entries: readonly { ref_key: string }[]) => entries.map(({ ref_key }) => ref_key).join();
  return keys(images) === keys(photos) && keys(sku_candidates) === keys(skus);
}

/** What the seller confirms about the photos. When it changes, it isn't confirmed any more. */
export function rolesText({ photos }: PhotosState): string {
  return JSON.stringify(photos.map(photo => [photo.ref_key, photo.role, skusOf(photo)]));
}

/** The same for the product's look. */
export function lookText(state: PhotosState): string {
  const { appearance, relations } = lookOf(state);
  return JSON.stringify([appearance, relations]);
}
