import type { DraftForm } from '../../../contract/drafts.ts';
import type { OneclickBudget, OneclickSet } from '../../../contract/oneclick-set.ts';
import type { SourceImage } from '../../../contract/source-images.ts';
import type { ProductJob } from '../record.ts';

/** Which set of main images a client means. Without a `set_id`, it is the product's last one. */
export interface SetIdentity {
  id: string;
  job_id: string;
  set_id?: string;
}

/** A product as its set of main images is made from it. */
export interface OneclickProduct extends ProductJob, SetIdentity {
  form: DraftForm;
  /** Only photos of the product itself. */
  source_images: SourceImage[];
}

/** The same, with what the seller wants. */
export interface OneclickRecord extends OneclickProduct {
  budget_cny?: unknown;
  sample_requested: boolean;
  /** Refuses work on a set that was made from other data. */
  input_digest: string;
}

export type StoredSet = OneclickSet & { set_id: string };

/** An image that the seller puts into the listing. */
export interface SelectedImage {
  /** Of its slot. */
  id: string;
  order: number;
  /** Absolute. */
  image_path: string;
  sha256: string;
  sku_ids: string[];
  /** Of the texts that stand on the images of the set. */
  source_copy_digest: string;
}

/** Makes the ten main images of a product with one click. It keeps them, with all that was paid for them. */
export interface OneclickEngine {
  /** The part of a product that a set depends on. */
  input(product: OneclickProduct): object;
  sha(input: object): string;
  /** Whether the product has a set. */
  snapshot(set: SetIdentity): Promise<boolean>;
  status(set: SetIdentity): Promise<StoredSet>;
  /** The operation "accept" changes nothing. It checks the images that the seller wants, and answers with them. */
  dispatch(
    operation: string,
    set: SetIdentity | OneclickRecord,
    value: object,
  ): Promise<StoredSet & { validated_selection?: SelectedImage[] }>;
  budget(): Promise<OneclickBudget>;
  /** The images are in the listing. From now on, the set stays as it is. */
  markAccepted(set_id: string, receipt: object): Promise<StoredSet>;
}
