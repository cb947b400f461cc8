import { isSmallPhoto } from '../../../../contract/products/photo-fault.ts';
import type { IntakeReceipt } from '../../../../contract/products/photo-recognition.ts';
import { TOO_SMALL } from '../../photos/roles.ts';
import { type IntakePhoto, isKnown } from './photo-role-and-skus.ts';

/** Why the seller should look at a photo, in a word or two. Empty when all is well. */
export function remarkOn(photo: IntakePhoto, receipt: IntakeReceipt | null): string {
  const { ref_key, role, manual_override, handed } = photo;
  if (!isKnown(photo, receipt)) return '请选用途';
  if (role === 'unused') return manual_override ? '' : '请核对';
  if (role === 'qualification') return '';
  if (receipt?.image_metadata_candidates[ref_key]?.is_blurry) return '有些模糊';
  return handed && isSmallPhoto(handed.dimensions) ? TOO_SMALL : '';
}
