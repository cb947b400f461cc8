/*
 * Turns a source table into a product with SKUs and prices, or into one whose SKUs the seller
 * fills in when the table can't supply them. readSource checks the file and settles the name and
 * SPU codes before a product is created. fillProduct then attaches the files, saves the facts and
 * mapping, previews the SKUs and applies the preview by its token. Both outcomes end in
 * finishStart, which sets plan_source or source_fallback and thereby marks the product as started.
 */
import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import type { Payload } from '../../../../contract/commands/index.ts';
import type { Sent } from '../../../../contract/commands/on-products.ts';
import type { DraftForm } from '../../../../contract/listings/drafts.ts';
import { asList, asText, isFilled, isRecord } from '../../../../contract/payload.ts';
import type { ProductView } from '../../../../contract/products/listing-jobs.ts';
import type {
  PlanSource,
  ProductData,
  ProductFact,
  Workflow,
} from '../../../../contract/products/preparation.ts';
import type { DecidedPricing, SkuMapping } from '../../../../contract/skus/skus-from-tables.ts';
import type { SourceSnapshot } from '../../../../contract/skus/source-tables.ts';
import { bytesDigest, canonicalDigest } from '../../../../platform/digest.ts';
import { readLimited } from '../../../../platform/files.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { read } from '../../../../skus/tables/sop-snapshot/index.ts';
import { createProduct } from '../../create-product.ts';
import { viewProduct } from '../../product-view.ts';
import type { Preparation } from '../../record.ts';
import { saveProduct } from '../../save/index.ts';
import { applyMatrix, previewMatrix } from '../../skus/skus-from-table.ts';
import { parseTable } from '../../skus/table-file.ts';
import { nextStep, type Services, takeTurn, type Work } from '../../work.ts';
import { directionOf } from '../usual-direction.ts';
import { addFiles, finishStart, isStarted, photoPaths } from './finish-start.ts';
import type { ImageStart } from './image-plan.ts';

/**
 * The limit is inclusive: 1048576 bytes are accepted, one more is refused.
 */
const LARGEST_TABLE = 1024 * 1024;

/** The columns that every source table has. */
const USUAL_MAPPING: Required<Omit<SkuMapping, 'sale_quantity_field' | 'cost_quantity_field'>> = {
  value1: ['source_specification_description'],
  value2: ['source_specification_name'],
  cost_field: 'cost_display_yuan',
  freight_field: 'freight',
  price_field: 'suggested_price',
  unit_mode: 'same',
  scope_review: true,
  confirmed: true,
};

interface SourceTable {
  path: string;
  sha256: string;
  table: SourceSnapshot;
  url: string;
  /** Of the product. */
  name: string;
  spu_codes: string[];
}

/** Creates a product from a source table, with its SKUs and their prices. The same table leads to the same product. */
export async function startFromTable(
  services: Services,
  body: Payload,
  images: ImageStart | undefined,
): Promise<ProductView> {
  const source = await readSource(body);
  const { name, url, spu_codes } = source;
  // The product is identified by the table's address and its SPU codes. Sorting makes the codes A,
  // B and B, A equal, and toSorted leaves the list itself in its order. The name isn't part of it,
  // so a second start under another name finds the same product.
  const external_request_id = `product-plan-${canonicalDigest([url, spu_codes.toSorted()])}`;
  const { id } = await createProduct(services, { name, source: url, external_request_id });
  return takeTurn(services, id, body, work => fillProduct(work, services, source, images), 'own');
}

async function fillProduct(
  work: Work,
  services: Services,
  source: SourceTable,
  images: ImageStart | undefined,
): Promise<ProductView> {
  const { job, draft, body } = work;
  const { preparation } = job;
  if (isStarted(preparation)) return viewProduct(services, job, draft);
  const { path, sha256, name, url, table, spu_codes } = source;
  await addFiles(work, services, [path, ...photoPaths(body)]);
  // The table is found again by its digest and must have been recognized as a snapshot. Its
  // attachment id is what the workflow and the preview refer to, so nothing can go on without it.
  const attachment = preparation.attachments.find(file => file.snapshot && file.sha256 === sha256);
  if (!attachment) throw refuse('这个文件里没有来源表，请重新选择来源');

  const shared: Required<Pick<ProductData, 'facts' | 'direction'>> = {
    facts: factsOf(body, name),
    direction: directionOf(body),
  };
  const workflow: Workflow = { step: 1, snapshot: attachment.id, spu_codes };
  const origin = { url, attachment_id: attachment.id };
  // The request body goes along because finishStart reads the receipt and the confirmed parameters
  // from it.
  const finish = (marks: Partial<Preparation>) =>
    nextStep(work, services, next => finishStart(next, services, { name, ...marks }, images), body);
  /** The seller makes the SKUs by hand. */
  async function fallBack(reason: string): Promise<ProductView> {
    // The SKUs are emptied, so the seller begins with a clean list, while facts, direction and the
    // link to the table are still saved.
    const form: DraftForm = { ...draft.form, skus: [] };
    const data: ProductData = { ...shared, workflow };
    await nextStep(work, services, saveProduct, { form, data });
    const source_fallback: PlanSource = {
      kind: 'materials',
      origin: 'source_table',
      ...origin,
      pending: [reason],
    };
    return finish({ source_fallback });
  }

  // A mapping in the request is taken before the usual one. The usual one needs its columns in the
  // table; without them the product falls back before a preview is tried.
  const mapping = isRecord(body.mapping) ? body.mapping : usualMapping(table);
  if (!mapping) return fallBack('来源表里没有规格或售价，请自己填写SKU');
  const pricing: DecidedPricing = {
    mode: 'direct',
    confirmed: true,
    source: asText(body.pricing_source) || '来源表建议售价',
  };
  const data: ProductData = { ...shared, pricing, workflow: { ...workflow, mapping } };
  // Pricing and mapping are saved before the preview. The preview's token is then what applyMatrix
  // works from, so these steps have to stay in this order.
  await nextStep(work, services, saveProduct, { data });
  const request: Sent<'matrix'> = { attachment_id: attachment.id, spu_codes, mapping };
  const preview = await nextStep(work, services, previewMatrix, request);
  // A preview without a version has neither list, and both then count as empty.
  const { conflicts = [], pricing_errors = [] } = 'version' in preview ? preview : {};
  // Two rows with the same two specification values would give SKUs that can't be told apart, so
  // nothing is applied and the conflicts become the reason shown to the seller.
  if (conflicts.length > 0) return fallBack(`来源规格需核对：${conflicts.join('；')}`);
  await nextStep(work, services, applyMatrix, { token: preview.token });
  // Missing prices, unlike conflicts, don't stop the start. The SKUs are applied and the gap is
  // listed as pending.
  const plan_source: PlanSource = {
    kind: 'snapshot',
    ...origin,
    captured_at: table.captured_date,
    source_hash: sha256,
    pending: pricing_errors.length > 0 ? ['部分SKU售价缺失，方案可先整理，价格补齐后才能执行上架'] : [],
  };
  return finish({ plan_source });
}

async function readSource(body: Payload): Promise<SourceTable> {
  const path = body.source_path;
  if (!isFilled(path) || !isAbsolute(path)) throw refuse('请提供当前商品来源快照，已有任务可直接继续', 400);
  // A path that can't be read gives undefined and ends in the same refusal as a folder or an
  // oversized file.
  const file = await stat(path).catch(() => undefined);
  if (!file?.isFile() || file.size > LARGEST_TABLE)
    throw refuse('来源表读不了，或超过 1 MB，请重新选择来源', 400);
  // The limit is given again because the file may have grown since stat. The digest and the table
  // both come from these bytes, so they describe the same contents.
  const bytes = await readLimited(path, LARGEST_TABLE);
  const table = read(parseTable(bytes));
  const name = (asText(body.name).trim() || table.name || '').trim();
  if (!name) throw refuse('来源未提供商品名称', 400);
  const spu_codes = spuCodes(body, table, name);
  if (spu_codes.length === 0) throw refuse('来源商品未唯一关联，请选择本款SPU', 400);
  const url = table.source_url || table.spu_source_url;
  return { path, sha256: bytesDigest(bytes), table, url, name, spu_codes };
}

/** The seller may have given the product another name than the table has. */
function spuCodes({ spu_codes }: Payload, { spus, name: own }: SourceSnapshot, name: string): string[] {
  const chosen = asList(spu_codes).map(asText).filter(Boolean);
  if (chosen.length > 0) return chosen;
  // The product's name is tried first, then the table's. If the seller calls it 厨房保鲜盒 and the SPUs
  // carry the table's own name 保鲜盒, the second list supplies the codes. An empty name matches
  // nothing. Several SPUs of the same name are all taken.
  const named = [name, own].map(known => spus.filter(spu => known && spu.name === known));
  return named.find(({ length }) => length > 0)?.map(({ code }) => code) ?? [];
}

function factsOf({ confirmed_facts }: Payload, name: string): ProductFact[] {
  const confirmed = asList(confirmed_facts)
    .filter(isRecord)
    .map(
      (fact, index): ProductFact => ({
        source: '用户提供',
        ...(fact as Pick<ProductFact, 'field' | 'value'>),
        id: asText(fact.id) || `fact-${index}`,
        status: 'confirmed',
      }),
    );
  const source = '本次商品名称；名称不推导额外性能';
  return [...confirmed, { id: 'product-name', field: '商品名称', value: name, source, status: 'confirmed' }];
}

/** Undefined when a SKU lacks one of the columns. A price may be missing in single rows. */
function usualMapping({ skus }: SourceSnapshot): SkuMapping | undefined {
  // Just an undefined price counts as a missing column; null passes as a gap in one row. A table
  // without rows passes as well.
  const isComplete = skus.every(
    sku =>
      isFilled(sku.source_specification_description) &&
      isFilled(sku.source_specification_name) &&
      sku.suggested_price !== undefined,
  );
  return isComplete ? USUAL_MAPPING : undefined;
}
