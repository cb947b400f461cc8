import type { StatedPhoto } from '../images/source-images.ts';
import type { ProductView } from '../products/listing-jobs.ts';
import type { MatrixPreview, ShownProduct } from '../products/preparation.ts';
import type { SingleSpuMapping, SkuMapping } from '../skus/skus-from-tables.ts';
import type { SkuTextLimit } from '../skus/sop-sku-limits.ts';
import type { RefreshPreview, SourceRecords } from '../skus/source-tables.ts';
import type {
  BuilderSkuCopyRequest,
  DraftWithCopy,
  FactConflictWarning,
  SkuCopyCandidates,
  SkuCopyOrder,
  SkuCopyPreview,
  SkuCopyRule,
  SkuDimension,
} from '../skus/texts.ts';
import { page } from './declare.ts';

/** The source tables of a product, its SKU matrix and its SKU texts. */
export const sourcesCommands = {
  /** Null when the seller has chosen no file. */
  'sop.builder_sku_copy': page.toHost<
    BuilderSkuCopyRequest,
    DraftWithCopy | SkuCopyPreview | SkuCopyCandidates | null
  >(),
  'sop.preparation_source_images_reclassify': page.toHost<
    /** Other programs may send the photos of a plan or an order instead. */
    ShownProduct & ({ images: StatedPhoto[] } | { source_images: StatedPhoto[] }),
    ProductView
  >(),
  'sop.preparation_sku_copy_preview': page.toHost<
    ShownProduct &
      ({ rules: SkuCopyRule[] } | { restore: true }) & {
        /** False when the client only wants to see what it would be. */
        persist?: boolean;
      },
    SkuCopyPreview
  >(),
  /** The keys are those of the claims that the seller has confirmed in the preview. */
  'sop.preparation_sku_copy_apply': page.toHost<
    ShownProduct & { token: string; confirmed_claims?: string[] },
    ProductView
  >(),
  /** Changes only what is shown of the SKUs. */
  'sop.preparation_sku_copy_replace': page.toHost<
    ShownProduct & { search: string; replacement: string; scope: 'all' | 'selected'; sku_ids?: string[] },
    ProductView & {
      hit_sku_count: number;
      replacement_count: number;
      fact_conflict_warnings: FactConflictWarning[];
    }
  >(),
  'sop.preparation_sku_copy_candidates': page.toHost<
    ShownProduct & Pick<SkuCopyOrder, 'request'>,
    SkuCopyCandidates
  >(),
  /** The seller chooses the file in a dialog. Null when it was cancelled. */
  'sop.preparation_sku_claims_import': page.toHost<ShownProduct, ProductView | null>(),

  // No page sends the following yet.
  /** Lists the records of a table. With a `record_id`, the product takes over that record. */
  'sop.preparation_source': page.toHost<
    ShownProduct & { table_id: string; record_id?: string },
    SourceRecords | ProductView
  >(),
  /** Shows the live values of a source table. With the token of such a preview, the product takes them over. */
  'sop.preparation_refresh_source': page.toHost<
    ShownProduct & { attachment_id: string; table_id?: string; token?: string; confirm_source?: true },
    RefreshPreview | ProductView
  >(),
  'sop.preparation_matrix': page.toHost<
    ShownProduct & { attachment_id: string } & (
        | { spu_codes: string[]; mapping: SkuMapping }
        | { spu_code: string; mapping: SingleSpuMapping }
      ),
    MatrixPreview
  >(),
  'sop.preparation_apply_matrix': page.toHost<ShownProduct & { token: string }, ProductView>(),
  'sop.preparation_sku_limits': page.toHost<
    ShownProduct & { limits: Partial<Record<SkuDimension, Omit<SkuTextLimit, 'source'>>> },
    ProductView
  >(),
};
