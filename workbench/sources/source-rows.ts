import { type Draft, type DraftSku, productCode, USUAL_STOCK } from '../../contract/drafts.ts';
import type { ListingJob } from '../../contract/jobs.ts';
import type { Attachment } from '../../contract/preparation.ts';
import type { SourceSku, SourceSnapshot, SourceSpu } from '../../contract/source-tables.ts';
import { writtenDigest } from '../../platform/digest.ts';

/** The product whose SKUs are made from a source table. */
export interface SourcedProduct {
  job: Pick<ListingJob, 'id' | 'code'>;
  /** Its draft as it is now. */
  current: Pick<Draft, 'form'>;
  /** The file of the source table. */
  attachment: Pick<Attachment, 'id' | 'sha256'>;
}

/** A SKU of the source with its row in the draft. The row still needs its texts and its price. */
export type SourceRow = ReturnType<typeof sourceRows>[number];

/**
 * The SKUs that belong to the SPUs. A SKU that is already in the draft keeps its code, stock and image there. The stock
 * is null when it isn't a whole number.
 */
export function sourceRows(
  { sku_source_url, skus }: SourceSnapshot,
  spus: SourceSpu[],
  { job, current, attachment }: SourcedProduct,
) {
  const byCode = new Map(skus.map(sku => [sku.code, sku]));
  const inDraft = new Map(current.form.skus?.map(row => [row.id, row]));
  const found = spus.flatMap(spu =>
    spu.linked_sku_codes.flatMap(code => {
      const sku = byCode.get(code);
      if (!sku) return [];
      const identity = sku.identity_key || sku.source_record_id || sku.code;
      const id = writtenDigest([job.id, sku_source_url, identity]).slice(0, 32);
      return { sku, spu, id, kept: inDraft.get(id) };
    }),
  );
  // The seller may have added other SKUs by hand.
  const taken = new Set(current.form.skus?.map(({ code }) => code));

  function newCode(position: number): string {
    const code = `${productCode({ code: job.code ?? '' })}-${String(position).padStart(2, '0')}`;
    if (taken.has(code)) return newCode(position + 1);
    taken.add(code);
    return code;
  }

  return found.map(({ sku, spu, id, kept }, index) => {
    const [stock, stock_source] = stockOf(sku, kept);
    const row = {
      id,
      code: kept?.code || newCode(index + 1),
      stock: isStock(stock) ? stock : null,
      stock_source,
      image: kept?.image ?? '',
      source_sku_code: sku.code,
      source_spu_code: spu.code,
      source_record_id: sku.source_record_id ?? null,
      source_url: sku_source_url,
      source_attachment_id: attachment.id,
      source_sha256: attachment.sha256,
    };
    return { sku, spu, row };
  });
}

/** Whether a cell of a source table has a value. */
export function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null && value !== '';
}

function stockOf(sku: SourceSku, kept?: DraftSku): [stock: unknown, source: string] {
  if (isGiven(kept?.stock)) return [kept?.stock, '沿用草稿库存'];
  if (isGiven(sku.stock)) return [sku.stock, '来源原始库存'];
  return [USUAL_STOCK, `用户默认${USUAL_STOCK}`];
}

function isStock(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}
