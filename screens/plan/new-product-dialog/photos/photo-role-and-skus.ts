import type { IntakeReceipt } from '../../../../contract/products/photo-recognition.ts';
import type { PhotoRole } from '../../../../contract/products/photo-roles.ts';
import { isMainPhoto } from '../../../../contract/products/photos.ts';
import type { HandedPhoto } from '../../../../contract/products/plan-start.ts';

/** A photo of the new product, and what the seller or a model says about it. */
export interface IntakePhoto {
  ref_key: string;
  name: string;
  /** Of files with the same content. The template may name one of them. */
  otherNames: string[];
  /** In bytes. */
  size: number;
  /** Null while it is being handed over to the host. */
  handed: HandedPhoto | null;
  /** "unused" also as long as nobody has said anything about it. */
  role: PhotoRole;
  sku_ids: string[];
  /** The seller has chosen the role. */
  manual_override: boolean;
  /** The seller has chosen the SKUs. */
  sku_manual_override: boolean;
  /** What the template says about it. A role of the template counts as the seller's choice. */
  template: { hasRole: boolean; sku_ids: string[] };
  /** The SKUs whose names its file has. They count as long as nobody says anything about them. */
  named_skus: string[];
}

/** The SKUs that a photo shows: what somebody says about it, else what the name of its file says. */
export function skusOf(photo: IntakePhoto): string[] {
  const stated = statedSkus(photo);
  return photo.sku_manual_override || stated.length > 0 ? stated : photo.named_skus;
}

/** Those that the seller has chosen here or in the template, else what a model sees. */
export function statedSkus({ sku_ids, sku_manual_override, template }: IntakePhoto): string[] {
  return sku_manual_override || template.sku_ids.length === 0 ? sku_ids : template.sku_ids;
}

/** The seller's choice of a role. There is one main photo: the earlier one still shows the product's front. */
export function withRole(photos: readonly IntakePhoto[], key: string, role: PhotoRole): IntakePhoto[] {
  return photos.map(photo => {
    if (photo.ref_key === key)
      return { ...photo, role, manual_override: true, template: { ...photo.template, hasRole: false } };
    const isReplaced = role === 'product_primary' && isMainPhoto(photo);
    return isReplaced ? { ...photo, role: 'product_front', manual_override: true } : photo;
  });
}

/**
 * What was recognised, where the seller has said nothing. They may have chosen the main photo meanwhile. A photo that
 * wasn't recognised this time stays as it was.
 */
export function withRecognized(photos: readonly IntakePhoto[], { images }: IntakeReceipt): IntakePhoto[] {
  const seen = new Map(images.filter(({ error }) => !error).map(image => [image.ref_key, image]));
  const keepsRole = ({ ref_key, manual_override }: IntakePhoto) => manual_override || !seen.has(ref_key);
  const hasMain = photos.some(photo => isMainPhoto(photo) && keepsRole(photo));
  return photos.map(photo => {
    const image = seen.get(photo.ref_key);
    if (!image) return photo;
    const { role_candidate, sku_ref_keys } = image;
    const proposed = hasMain && role_candidate === 'product_primary' ? 'product_front' : role_candidate;
    return {
      ...photo,
      role: photo.manual_override ? photo.role : proposed,
      sku_ids: photo.sku_manual_override ? photo.sku_ids : sku_ref_keys,
    };
  });
}

/** Whether anybody has said what the photo is for. "unused" alone doesn't tell. */
export function isKnown(
  { ref_key, role, manual_override }: IntakePhoto,
  receipt: IntakeReceipt | null,
): boolean {
  const isRecognized = receipt?.images.some(seen => seen.ref_key === ref_key && !seen.error) ?? false;
  return manual_override || role !== 'unused' || isRecognized;
}
