import type { Payload } from '../../../contract/commands/index.ts';
import { confirm } from '../../../contract/skus/sop-sku-limits.ts';
import type { CopiedDraft, CopiedProduct, SkuCopyCaller } from './index.ts';

/** A preview was measured against the earlier limits, so it can't be applied any more. */
export async function saveLimits<D extends CopiedDraft>(
  { invoke, changed }: Pick<SkuCopyCaller<D>, 'invoke' | 'changed'>,
  job: CopiedProduct,
  { revision, form }: D,
  request: Payload,
): Promise<D> {
  const { builder_id = '', preparation } = job;
  const sku_text_rules = confirm(form, request);
  const saved = await invoke('builder.save', { id: builder_id, revision, form: { ...form, sku_text_rules } });
  delete preparation.sku_copy_preview;
  changed(job, saved);
  return saved;
}
