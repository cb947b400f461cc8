import type { Payload } from '../../../contract/commands/index.ts';
import type { Sent } from '../../../contract/commands/on-products.ts';
import type { Draft, DraftForm } from '../../../contract/listings/drafts.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import type { FactConflictWarning, ImportedClaim, SkuCopyPreview } from '../../../contract/skus/texts.ts';
import { importClaims } from './claims.ts';
import { saveLimits } from './confirmed-limits.ts';
import { previewTexts } from './preview.ts';
import { replaceTexts } from './replace.ts';
import { applyPreview } from './save-in-draft.ts';

export { factConflictWarnings } from './misleading-words.ts';
export { applyPrefixSuffixRows } from './prefix-and-suffix.ts';
export { proposeWords } from './proposed-words.ts';
export { recordLostSave } from './save-in-draft.ts';
export { followDraft } from './typed-originals.ts';

/** A listing job, or any other record with a product's preparation. The engine changes the preparation in place. */
export interface CopiedProduct {
  builder_id?: string;
  preparation: PreparationRecord;
}

export type CopiedDraft = Pick<Draft, 'revision' | 'form'>;

/** What the engine needs of its caller, who lets it do one thing at a time on a product, and stores the preparation then. */
export interface SkuCopyCaller<D extends CopiedDraft = CopiedDraft> {
  /** Saves the draft. The answer has the form as it was stored. */
  invoke(type: 'builder.save', draft: { id: string; revision: number; form: DraftForm }): Promise<D>;
  /** Equal JSON values must give equal texts. */
  hash(value: unknown): string;
  /** The texts have changed. The caller raises the revision of the preparation. */
  changed(job: CopiedProduct, draft: D): void;
  /** Texts are about to be saved in the draft. When the caller stores the preparation before, a lost answer does no harm. */
  sending?(job: CopiedProduct): Promise<void>;
  /**
   * What a replacement changes in the draft: only the words beside the originals, or these as well, when nothing but the
   * draft stands behind them.
   */
  replaces: 'words' | 'originals';
}

/** What a preview can be asked for, as a client sends it. The program's own plans come as `rows`. */
export type PreviewRequest = {
  [Field in
    | 'rules'
    | 'rows'
    | 'restore'
    | 'operation'
    | 'search'
    | 'replacement'
    | 'part'
    | 'mode'
    | 'preserve_unsupported'
    | 'persist']?: unknown;
};

/**
 * Changes the texts of a draft's SKUs. Advertising words stand only before and after the original text, which always
 * stays complete. Nothing reaches the draft without a preview, and only while nothing else has changed since.
 */
export interface SkuCopyEngine<D extends CopiedDraft> {
  preview(job: CopiedProduct, draft: D, request: PreviewRequest): SkuCopyPreview;
  /** Puts the texts of the preview with this `token` into the draft. */
  apply(job: CopiedProduct, draft: D, request: Sent<'sku_copy_apply'>): Promise<D>;
  /** Replaces a text in all SKUs or in the selected ones. */
  replace(job: CopiedProduct, draft: D, request: Payload): Promise<Replacement<D>>;
  /** Keeps the marketplace's limits for the texts in the draft, as the seller has found them. */
  confirmLimits(job: CopiedProduct, draft: D, request: Payload): Promise<D>;
  /** Takes over the words that were confirmed in a file. */
  importClaims(job: CopiedProduct, draft: D, request: Payload): ImportedClaim[];
}

export interface Replacement<D> {
  hit_sku_count: number;
  replacement_count: number;
  fact_conflict_warnings: FactConflictWarning[];
  /** The draft as it is now. */
  updated: D;
}

export function create<D extends CopiedDraft>(caller: SkuCopyCaller<D>): SkuCopyEngine<D> {
  return {
    preview: (job, draft, request) => previewTexts(caller, job, draft, request),
    apply: (job, draft, request) => applyPreview(caller, job, draft, request),
    replace: (job, draft, request) => replaceTexts(caller, job, draft, request),
    confirmLimits: (job, draft, request) => saveLimits(caller, job, draft, request),
    importClaims: (job, draft, request) => importClaims(caller, job, draft, request),
  };
}
