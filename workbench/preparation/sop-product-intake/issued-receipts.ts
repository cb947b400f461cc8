import type { IntakeReceipt } from '../../../contract/intake.ts';
import { isRecord } from '../../../contract/payload.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { uploadedBytes } from '../uploaded-photos.ts';

/** All receipts since the program started, by the digest of their request. */
const issued = new Map<unknown, IntakeReceipt>();

export function issueReceipt(receipt: IntakeReceipt): IntakeReceipt {
  issued.set(receipt.request_digest, receipt);
  return structuredClone(receipt);
}

/**
 * The receipt as it was issued. Refuses one that was changed since or comes from elsewhere, and one that names another
 * photo than those given.
 */
export function verifyEntryReceipt(
  receipt: Partial<IntakeReceipt> | null | undefined,
  images: { data: string }[],
): IntakeReceipt | null {
  if (!receipt) return null;
  const own = issued.get(receipt.request_digest);
  if (!own || writtenParts(own) !== writtenParts(receipt)) throw refuse('图片识别结果已失效，请重新识别图片');
  const given = new Set(
    images.map(image => bytesDigest((isRecord(image) && uploadedBytes(image.data)) || Buffer.alloc(0))),
  );
  if (!own.images.every(({ sha256 }) => given.has(sha256))) throw refuse('图片识别回执与当前原图不匹配');
  return structuredClone(own);
}

function writtenParts({ images, sku_candidates }: Partial<IntakeReceipt>): string {
  return JSON.stringify([images, sku_candidates]);
}
