import type { Draft, DraftAsset, DraftSku } from '../../../contract/drafts.ts';

/** A draft, or the job of a product plan, which holds the form and the images of its draft. */
export interface SkuTableItem extends Draft {
  /** The job's draft. */
  builder_id?: string;
  preparation?: {
    /** Texts that are shown in place of the SKUs' own, by SKU. */
    sku_copy?: { display?: SkuTexts };
    options?: { image_intake?: { sku_candidates?: IntakeCandidate[] } };
  };
}

export type SpecField = 'value1' | 'value2';
export type SkuTexts = Record<string, Partial<Record<SpecField, string>>>;

/** What was recognised about a SKU when the product was taken in. */
export interface IntakeCandidate {
  id?: string | null;
  ref_key?: string;
  source_template_row?: string | number | null;
  source_specification?: SourcedValue;
  source_quantity?: SourcedValue;
  source_unit?: SourcedValue;
  /** How many pieces its photo shows. */
  depicted_quantity?: SourcedValue | number;
  depicted_unit?: SourcedValue | string;
  provenance?: Partial<Record<IntakeField, SourcedValue>>;
}

export type IntakeField = 'specification' | 'quantity' | 'unit' | 'depicted_quantity';

export interface SourcedValue {
  value: string | number | null;
  /** excel, reference, model, default or manual. */
  source?: string;
}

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
