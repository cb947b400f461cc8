import type { PhotoRole } from '../../../contract/attachments.ts';

interface RoleTexts {
  /** Below a photo. */
  short: string;
  /** In the list to choose from. */
  long: string;
}

export const ROLES: Record<PhotoRole, RoleTexts> = {
  product_primary: { short: '主照片', long: '真实产品主照片' },
  product_front: { short: '正面照片', long: '真实产品正面' },
  product_back: { short: '背面照片', long: '真实产品背面' },
  product_side: { short: '侧面照片', long: '真实产品侧面' },
  product_detail: { short: '细节照片', long: '真实产品细节' },
  style_reference: { short: '参考图', long: '风格参考，不是本款产品' },
  qualification: { short: '资质图', long: '资质证书、检测报告' },
  unused: { short: '不用', long: '不用这张' },
};

/** Below a photo whose file is gone, was changed outside the program, or was never whole. */
export const LOST = '丢失或损坏';
