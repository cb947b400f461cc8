import type { PageCommand, PayloadOf, ResultOf } from '../../../contract/commands/index.ts';
import type { Draft, DraftForm } from '../../../contract/listings/drafts.ts';
import type { PreparationRecord, ShownProduct } from '../../../contract/products/preparation.ts';
import type { RunAction } from '../draft-editor/index.ts';
import type { SkuTableItem } from '../sku-table/item.ts';

/** The product whose SKU texts are changed: a draft with what is known about its texts, or the job of a product plan. */
export interface SkuCopyJob {
  id: string;
  /** Of the draft. */
  revision: number;
  form: DraftForm;
  preparation: PreparationRecord<unknown>;
}

/** What the editor of the SKU texts asks for. */
export type SkuCopyCommand = Extract<
  PageCommand,
  `sop.preparation_sku_copy_${string}` | 'sop.preparation_sku_claims_import'
>;

/** What goes with a request. The page that shows the editor adds the product's id and its revisions. */
export type SkuCopyContent<T extends SkuCopyCommand> =
  PayloadOf<T> extends infer P ? (P extends unknown ? Omit<P, keyof ShownProduct> : never) : never;

/**
 * Sends a request of the editor. Throws with the text that the seller reads. The answer is undefined when the page has
 * said already why there is none, and null when the seller has cancelled.
 */
export type RunSkuCopy = <T extends SkuCopyCommand>(
  type: T,
  content: SkuCopyContent<T>,
) => Promise<ResultOf<T> | null | undefined>;

/** How the editor reads and changes the SKU texts of the page's product. */
export type SkuCopyHost = DraftHost | ProductHost;

/** The listing builder has a draft. */
export interface DraftHost {
  /** Runs a request when the draft is saved, and shows why it can't be. */
  act: RunAction;
  /** Takes over the draft with its new texts. */
  accept(draft: Draft): void;
}

/** A product plan has a job. Its page takes over the answers itself. */
export interface ProductHost {
  /** The job as it is now. It is asked for when the item has another revision. */
  getJob(item: SkuTableItem): Promise<SkuCopyJob>;
  runAction: RunSkuCopy;
}
