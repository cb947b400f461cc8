import { PHOTO_ROLE_NAMES, type PhotoRole } from '../../../contract/products/photo-roles.ts';

interface RoleTexts {
  /** Below a photo. */
  short: string;
  /** In the list to choose from. */
  long: string;
}

export const ROLES: Record<PhotoRole, RoleTexts> = {
  product_primary: { short: PHOTO_ROLE_NAMES.product_primary, long: '真实产品主照片' },
  product_front: { short: PHOTO_ROLE_NAMES.product_front, long: '真实产品正面' },
  product_back: { short: PHOTO_ROLE_NAMES.product_back, long: '真实产品背面' },
  product_side: { short: PHOTO_ROLE_NAMES.product_side, long: '真实产品侧面' },
  product_detail: { short: PHOTO_ROLE_NAMES.product_detail, long: '真实产品细节' },
  style_reference: { short: PHOTO_ROLE_NAMES.style_reference, long: '风格参考，不是本款产品' },
  qualification: { short: PHOTO_ROLE_NAMES.qualification, long: '资质证书、检测报告' },
  unused: { short: PHOTO_ROLE_NAMES.unused, long: '不用这张' },
};

/** Below a photo whose file is gone, was changed outside the program, or was never whole. */
export const LOST = '丢失或损坏';

/** Below a photo from which only poor images can be made. */
export const TOO_SMALL = '尺寸偏小';
