import type { IntakeReceipt } from '../../../contract/products/photo-recognition.ts';
import { refuse } from '../../../platform/refusal.ts';

/** All receipts since the program started, by the digest of their request. */
const issued = new Map<unknown, IntakeReceipt>();

export function issueReceipt(receipt: IntakeReceipt): IntakeReceipt {
  issued.set(receipt.request_digest, receipt);
  return structuredClone(receipt);
}

/**
 * The receipt as it was issued. Refuses one that was changed since or comes from elsewhere, and one that names a photo
 * that isn't among the given digests.
 */
export function verifyEntryReceipt(
  receipt: Partial<IntakeReceipt> | null | undefined,
  digests: string[],
): IntakeReceipt | null {
  if (!receipt) return null;
  const own = issued.get(receipt.request_digest);
  if (!own || writtenParts(own) !== writtenParts(receipt))
    throw refuse('照片的识别结果已经失效，请重新识别照片');
  if (!own.images.every(({ sha256 }) => digests.includes(sha256)))
    throw refuse('图片识别回执与当前原图不匹配');
  return structuredClone(own);
}

function writtenParts({ images, sku_candidates }: Partial<IntakeReceipt>): string {
  return JSON.stringify([images, sku_candidates]);
}
