/*
 * The `async` wrappers turn anything that the workbench functions throw into a rejection, so
 * callers handle one kind of failure.
 */
import { capture } from '../../workbench/sources/multi-link-freeze-source.ts';
import { previewPrefixSuffix } from '../../workbench/sources/multi-link-sku-input.ts';
import type { SkuSources } from '../collaborators.ts';

export const skuSources: SkuSources = {
  freeze: async (job, draft) => capture(job, draft),
  previewPrefixSuffix: async (job, draft, rules) => previewPrefixSuffix(job, draft, rules),
};
