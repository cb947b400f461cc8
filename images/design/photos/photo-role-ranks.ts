import type { PhotoRole } from '../../../contract/products/photo-roles.ts';

/** The more a photo tells about the product itself, the higher its role ranks. Of two roles, the higher one counts. */
export const ROLE_RANKS: Record<PhotoRole, number> = {
  unused: 0,
  qualification: 0,
  style_reference: 1,
  product_detail: 2,
  product_side: 3,
  product_back: 3,
  product_front: 3,
  product_primary: 4,
};

export function isPhotoRole(value: unknown): value is PhotoRole {
  return typeof value === 'string' && Object.hasOwn(ROLE_RANKS, value);
}
