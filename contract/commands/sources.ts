import type { BuilderSkuCopyRequest, DraftWithCopy, SkuCopyCandidates, SkuCopyPreview } from '../sku-copy.ts';
import { page } from './declare.ts';

/** The source tables of a product, its SKU matrix and its SKU texts. */
export const sourcesCommands = {
  /** Null when the seller has chosen no file. */
  'sop.builder_sku_copy': page.toHost<
    BuilderSkuCopyRequest,
    DraftWithCopy | SkuCopyPreview | SkuCopyCandidates | null
  >(),
  'sop.preparation_source': page.toHost(),
  'sop.preparation_refresh_source': page.toHost(),
  'sop.preparation_source_images_reclassify': page.toHost(),
  'sop.preparation_matrix': page.toHost(),
  'sop.preparation_apply_matrix': page.toHost(),
  'sop.preparation_sku_limits': page.toHost(),
  'sop.preparation_sku_copy_preview': page.toHost(),
  'sop.preparation_sku_copy_apply': page.toHost(),
  'sop.preparation_sku_copy_replace': page.toHost(),
  'sop.preparation_sku_copy_candidates': page.toHost(),
  'sop.preparation_sku_claims_import': page.toHost(),
};
