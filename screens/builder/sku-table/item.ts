import type { Draft } from '../../../contract/listings/drafts.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';

/** A draft, or the job of a product plan with the form and the images of its draft. */
export interface SkuTableItem extends Draft {
  /** The job's draft. */
  builder_id?: string;
  preparation?: PreparationRecord<unknown>;
}

export type SpecField = 'value1' | 'value2';
