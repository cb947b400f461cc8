import type { Draft, DraftAsset, DraftSku } from '../../../contract/drafts.ts';
import type { PreparationRecord } from '../../../contract/preparation.ts';

/** A draft, or the job of a product plan, which holds the form and the images of its draft. */
export interface SkuTableItem extends Draft {
  /** The job's draft. */
  builder_id?: string;
  preparation?: PreparationRecord;
}

export type SpecField = 'value1' | 'value2';

/** What the product plan knows about a SKU beside its listing values. */
export interface PlannedSku extends DraftSku {
  source_specification?: string;
  source_quantity?: number;
  source_unit?: string;
  source_template_row?: string | number | null;
  ref_key?: string;
}

/** The images that a SKU can have, as a select offers them: those that were made for SKUs first. */
export function imageOptions(assets: DraftAsset[]): { value: string; label: string }[] {
  return assets
    .filter(({ category }) => category !== 'unused')
    .toSorted((a, b) => Number(b.category === 'sku') - Number(a.category === 'sku'))
    .map(({ id, name }) => ({ value: id, label: name || id }));
}
