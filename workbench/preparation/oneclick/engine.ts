import type { DraftForm } from '../../../contract/drafts.ts';
import type { OneclickBudget, OneclickSet } from '../../../contract/oneclick-set.ts';
import type { ImageLayers } from '../../../contract/preparation.ts';
import type { SourceImage } from '../../../contract/source-images.ts';
import type { ProductDraft, ProductJob } from '../record.ts';
import type { Work } from '../work.ts';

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

/** Makes the ten main images of a product with one click. It keeps them, with all that was paid for them. */
export interface OneclickEngine {
  /** The part of a product that a set depends on. */
  input(product: OneclickProduct): object;
  sha(input: object): string;
  /** Whether the product has a set. */
  snapshot(set: SetIdentity): Promise<boolean>;
  status(set: SetIdentity): Promise<StoredSet>;
  dispatch(operation: string, set: SetIdentity | OneclickRecord, value: object): Promise<StoredSet>;
  budget(): Promise<OneclickBudget>;
  adoption: {
    /** Puts the selected images into the product's draft. After an interruption, it goes on where it was. */
    accept(work: Work, set: StoredSet, input_digest: string): Promise<unknown>;
    /** How many images the product has from its last accepted set. Null when that doesn't fit the product any more. */
    project(job: ProductJob, draft: ProductDraft, input_digest: string): Promise<ImageLayers | null>;
  };
}
