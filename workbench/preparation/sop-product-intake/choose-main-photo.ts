import { asList, asText } from '../../../contract/payload.ts';
import type {
  IntakeSku,
  PhotoMetadata,
  ReceiptPhoto,
  RecognizedPhoto,
  RecognizedSkus,
} from '../../../contract/products/photo-recognition.ts';
import type { PhotoRole } from '../../../contract/products/photo-roles.ts';
import { isPhotoRole } from '../../../images/design/photos/photo-role-ranks.ts';
import { cleanMetadata } from './appearance-and-sizes.ts';
import { costsOf } from './billing.ts';
import type { CheckedPhoto } from './request.ts';

/** What the model said. */
export interface Answered {
  answer: RecognizedPhoto & RecognizedSkus;
  /** Why nothing was recognised, for the seller. */
  error: string | null;
  /** "free" when the model wasn't asked, "overdue" when it didn't reply in time. */
  outcome: 'free' | 'answered' | 'failed' | 'overdue';
}

export interface AnsweredPhoto extends Answered {
  photo: CheckedPhoto;
}

/** A photo with what it tells about the product. */
export interface SeenPhoto {
  image: ReceiptPhoto;
  metadata: PhotoMetadata;
}

/** What each photo is for, and which SKUs it shows. At most one is the main photo. */
export function seenPhotos(answered: AnsweredPhoto[], skus: IntakeSku[]): SeenPhoto[] {
  const primary = primaryPhoto(answered);
  const skuKeys = new Set(skus.flatMap(({ ref_key, id }) => [ref_key, id]));
  return answered.map(entry => {
    const { photo, answer, error, outcome } = entry;
    const { ref_key, sha256, dimensions, sku_ids, manual_override, sku_manual_override } = photo;
    const seen = answer.accepted === false ? [] : asList(answer.sku_ref_keys).map(asText);
    const keys = sku_manual_override ? sku_ids : seen;
    const image: ReceiptPhoto = {
      ref_key,
      sha256,
      dimensions,
      manual_override,
      sku_manual_override,
      role_candidate: entry === primary ? 'product_primary' : secondaryRole(entry),
      confidence: share(answer.confidence),
      primary_score: share(answer.primary_score),
      reason: asText(answer.reason),
      sku_ref_keys: [...new Set(keys)].filter(key => skuKeys.has(key)),
      error,
      usage_counted: outcome !== 'free',
      ...costsOf(answer),
    };
    return { image, metadata: cleanMetadata(answer.metadata, ref_key) };
  });
}

/** The seller's choice, else the best that the model proposes. The seller may have marked a photo as something else. */
function primaryPhoto(answered: AnsweredPhoto[]): AnsweredPhoto | undefined {
  const chosen = answered.find(({ photo }) => photo.manual_override && photo.role === 'product_primary');
  if (chosen) return chosen;
  const proposed = answered.filter(
    ({ photo, answer }) => !photo.manual_override && proposedRole(answer) === 'product_primary',
  );
  return proposed.toSorted((a, b) => score(b.answer) - score(a.answer))[0];
}

function secondaryRole({ photo, answer }: AnsweredPhoto): PhotoRole {
  const role = photo.manual_override ? photo.role : proposedRole(answer);
  return role === 'product_primary' ? 'product_front' : role;
}

function proposedRole({ accepted, not_primary, role_candidate, sku_ref_keys }: RecognizedPhoto): PhotoRole {
  if (accepted === false || !isPhotoRole(role_candidate)) return 'unused';
  if (role_candidate !== 'product_primary' || not_primary !== true) return role_candidate;
  return asList(sku_ref_keys).length > 0 ? 'product_detail' : 'style_reference';
}

function score({ primary_score, confidence }: RecognizedPhoto): number {
  return [primary_score, confidence].map(Number).find(Number.isFinite) ?? 0;
}

/** From 0 to 1. */
function share(value: unknown): number | null {
  const number = Number(value);
  return Number.isFinite(number) ? Math.min(Math.max(number, 0), 1) : null;
}
