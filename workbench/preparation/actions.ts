import { reclassifyPhotos } from './photo-actions.ts';
import {
  applySkuCopy,
  confirmSkuLimits,
  importSkuClaims,
  previewSkuCopy,
  proposeSkuCopy,
  replaceSkuTexts,
} from './sku-copy-actions.ts';
import { type Action, ask, change } from './work.ts';

/** What clients can do with a product. Each line says what is checked first, and whether the product's turn is needed. */
export const ACTIONS: Record<string, Action> = {
  source_images_reclassify: change(reclassifyPhotos),
  sku_claims_import: change(importSkuClaims),
  sku_limits: change(confirmSkuLimits),
  sku_copy_preview: change(previewSkuCopy),
  sku_copy_replace: change(replaceSkuTexts),
  sku_copy_apply: change(applySkuCopy),
  sku_copy_candidates: ask(proposeSkuCopy, async (_work, _services, candidates) => candidates),
};
