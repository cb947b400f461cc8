import type { AcceptedValues, SkuMatrix } from '../../../contract/skus/skus-from-tables.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { SourcedProduct } from '../../../skus/tables/sku-rows.ts';
import { matrix as sourceMatrix } from '../../../skus/tables/sop-source-skus/index.ts';
import type { Preparation, ProductDraft } from '../record.ts';
import type { Services, Work } from '../work.ts';
import { readTable } from './table-file.ts';

/** The SKUs of a source table as they are now priced. Fails when the table's file has changed. */
export async function matrixProjection(
  { job, draft }: Pick<Work, 'job' | 'draft'>,
  { root }: Pick<Services, 'root'>,
  {
    source_attachment_id,
    spu_codes,
    mapping,
  }: Pick<SkuMatrix, 'source_attachment_id' | 'spu_codes' | 'mapping'>,
  adds?: SourcedProduct['adds'],
): Promise<SkuMatrix> {
  const { attachments, pricing } = job.preparation;
  const attachment = attachments.find(({ id }) => id === source_attachment_id);
  if (!attachment) throw refuse('商品资料中没有这份来源表，请重新添加并核对SKU');
  const snapshot = await readTable(root, job, attachment);
  return {
    ...sourceMatrix({ snapshot, spu_codes, job, current: draft, mapping, pricing, attachment, adds }),
    accepted_values: acceptedValues(job.preparation, draft),
  };
}

/** The texts that may stand for those of the source: first those with advertising words, then the source's own. */
function acceptedValues({ sku_copy, matrix }: Preparation, { form }: ProductDraft) {
  const originals = new Map(Object.entries(sku_copy?.originals ?? {}));
  const codes = new Map(form.skus.map(sku => [sku.id, sku.source_sku_code]));
  const copied = sku_copy?.applied.map(
    (row): AcceptedValues => ({
      ...row,
      source_sku_code: codes.get(row.id),
      source_values: originals.get(row.id),
    }),
  );
  return [...(copied ?? []), ...(matrix?.applied_rows ?? [])];
}
