import type { Draft, DraftAsset } from '../listings/drafts.ts';
import type { PreparationRecord } from '../products/preparation.ts';

/** An image that was made with one click, as it is copied for the listing. */
export interface ListedOneclickImage {
  /** Of the copy's file, and of the image in the draft. */
  name: string;
  sha256: string;
  /** Of the image itself. */
  source_sha256: string;
}

/** The images of a set that the listing has taken over. */
export interface OneclickReceipt {
  set_id: string;
  job_id: string;
  builder_id: string;
  /** Of what the set was made from. */
  input_digest: string;
  /** As the draft got them. */
  assets: DraftAsset[];
  at: string;
  /** The set knows it, too. */
  completion_recorded?: boolean;
}

/** What is noted before such images get into the draft. An attempt that was cut off goes on from there. */
export interface PendingOneclickImages {
  set_id: string;
  /** The draft without them. */
  before: Draft;
  selected: ListedOneclickImage[];
  /** The digests of the main images that make room for them. */
  replaced: string[];
}

/** Whether the listing got main images that were made with one click. Then it needs no planned ones. */
export function hasOneclickImages({
  oneclick_main_receipt,
}: Pick<PreparationRecord, 'oneclick_main_receipt'>): boolean {
  return oneclick_main_receipt !== undefined;
}

/** The main images of a draft that were made with one click. */
export function acceptedImages(
  { oneclick_main_receipts = {} }: Pick<PreparationRecord, 'oneclick_main_receipts'>,
  { assets }: Pick<Draft, 'assets'>,
): DraftAsset[] {
  const accepted = new Set(
    Object.values(oneclick_main_receipts).flatMap(({ assets }) => assets.map(({ sha256 }) => sha256)),
  );
  return assets.filter(({ category, sha256 }) => category === 'main' && accepted.has(sha256));
}
