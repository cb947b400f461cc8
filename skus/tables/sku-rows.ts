import type { Draft, DraftSku } from '../../contract/listings/drafts.ts';
import { isGiven } from '../../contract/payload.ts';
import type { Attachment } from '../../contract/products/attachments.ts';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import { productCode } from '../../contract/skus/codes.ts';
import { USUAL_STOCK } from '../../contract/skus/new-sku.ts';
import type { SourceSku, SourceSnapshot, SourceSpu } from '../../contract/skus/source-tables.ts';
import { writtenDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';

/** The product whose SKUs are made from a source table. */
export interface SourcedProduct {
  job: Pick<ListingJob, 'id' | 'code'>;
  /** Its draft as it is now. */
  current: Pick<Draft, 'form'>;
  /** The file of the source table. */
  attachment: Pick<Attachment, 'id' | 'sha256'>;
  /** Whether the product also gets a SKU that its draft doesn't have. Without this, it gets all of them. */
  adds?(sku: SkuOfSource): boolean;
}

/** What a SKU of a source table is known by. A row that was bound to it by hand may not name the table. */
export interface SkuOfSource {
  id: string;
  source_url?: string;
  source_sku_code?: string;
}

/** What the seller has confirmed about a SKU itself. It holds whatever the SKU costs. */
const CONFIRMED = ['source_specification', 'source_quantity', 'source_unit'] as const;

type ConfirmedValues = Partial<Pick<DraftSku, (typeof CONFIRMED)[number]>>;

/** A SKU of the source with its row in the draft. The row still needs its texts and its price. */
export type SourceRow = ReturnType<typeof sourceRows>[number];

/**
 * The SKUs that belong to the SPUs. A SKU that is already in the draft stays what it is there, but for its texts and its
 * price. The stock is null when it isn't a whole number.
 */
export function sourceRows(
  { sku_source_url, skus }: SourceSnapshot,
  spus: SourceSpu[],
  { job, current, attachment, adds = () => true }: SourcedProduct,
) {
  const byCode = new Map(skus.map(sku => [sku.code, sku]));
  const found = spus.flatMap(spu =>
    spu.linked_sku_codes.flatMap(code => {
      const sku = byCode.get(code);
      if (!sku) return [];
      const identity = sku.identity_key || sku.source_record_id || sku.code;
      return { sku, spu, id: writtenDigest([job.id, sku_source_url, identity]).slice(0, 32) };
    }),
  );
  const { skus: draftSkus = [] } = current.form;
  const ownCodes = new Map(found.map(({ id, sku }) => [id, sku.code]));
  const isOwn = ({ id, source_sku_code: code }: DraftSku) =>
    ownCodes.has(id) && (!code || code === ownCodes.get(id) || !byCode.has(code));
  const inDraft = new Map(draftSkus.filter(isOwn).map(row => [row.id, row]));
  // The seller may have bound another row to a SKU of this source.
  const bound = new Map(
    draftSkus
      .filter(row => !isOwn(row) && (row.source_url ?? sku_source_url) === sku_source_url)
      .map(row => [row.source_sku_code, row]),
  );
  const taken = new Set(draftSkus.map(({ code }) => code));

  function newCode(position: number): string {
    const code = `${productCode({ code: job.code ?? '' })}-${String(position).padStart(2, '0')}`;
    if (taken.has(code)) return newCode(position + 1);
    taken.add(code);
    return code;
  }

  const rows = found.map(({ sku, spu, id }, index) => {
    const kept = inDraft.get(id) ?? bound.get(sku.code);
    const [stock, stock_source] = stockOf(sku, kept);
    const row = {
      ...confirmedValues(kept),
      id: kept && !ownCodes.has(kept.id) ? kept.id : id,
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
    return { sku, spu, row, isNew: !kept };
  });
  const wanted = rows.filter(({ row, isNew }) => !isNew || adds(row));
  if (rows.length > 0 && wanted.length === 0) throw refuse('所选SPU的SKU都已被删除，请先恢复需要的SKU');
  return wanted;
}

export function confirmedValues(sku: Partial<DraftSku> = {}): ConfirmedValues {
  return Object.fromEntries(CONFIRMED.filter(key => Object.hasOwn(sku, key)).map(key => [key, sku[key]]));
}

function stockOf(sku: SourceSku, kept?: DraftSku): [stock: unknown, source: string] {
  if (isGiven(kept?.stock)) return [kept?.stock, '沿用草稿库存'];
  if (isGiven(sku.stock)) return [sku.stock, '来源原始库存'];
  return [USUAL_STOCK, `用户默认${USUAL_STOCK}`];
}

function isStock(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}
