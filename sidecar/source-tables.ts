/*
 * Answers one command in three forms, chosen by which key the order has: a whole product, a live
 * table or plain records. In each form a fixture file under the root goes first, and the built-in
 * sample is used only without one. The product form also writes its source table and photos to
 * disk, because its answer gives paths and not contents.
 */
import { join } from 'node:path';
import type { LiveTable, ProductSource, SourceOrder, SourceRecords } from '../contract/skus/source-tables.ts';
import { readJson, replaceFile } from '../platform/files.ts';
import { timestamp } from './clock.ts';
import { refuse } from './refusal.ts';
import { drawSamplePhotos } from './sample-photos.ts';
import {
  PRODUCT_KEY,
  SAMPLE_RECORDS,
  SKU_TABLE_URL,
  sampleLiveTable,
  sampleSourceTable,
} from './sample-product.ts';
import type { Answers, Sidecar } from './sidecar.ts';

export const sourcesCommands = {
  'builder.sop_sources': readSource,
} satisfies Answers;

const LARGEST_FIXTURE = 64 * 1024 * 1024;

/** Answers with the sample product. A test can put other answers into files. */
async function readSource(
  order: SourceOrder,
  sidecar: Sidecar,
): Promise<LiveTable | SourceRecords | ProductSource> {
  // The presence of the key decides, not its value. An order with both product_entry and
  // source_url gets the product.
  if ('product_entry' in order) return (await fixture('product-source', sidecar)) ?? writeProduct(sidecar);
  if ('source_url' in order) {
    const prepared = await fixture('live-table', sidecar);
    // A prepared table answers for any address. The built-in one belongs to a single address, so
    // others are refused.
    if (!prepared && order.source_url !== SKU_TABLE_URL) throw noTable();
    return prepared ?? sampleLiveTable(timestamp(sidecar));
  }
  const prepared = await fixture('source-records', sidecar);
  // Prepared records are returned whole: neither table_id nor limit is applied to them.
  if (prepared) return prepared;
  const records = SAMPLE_RECORDS.get(order.table_id);
  if (!records) throw noTable();
  return { records: records.slice(0, order.limit) };
}

/**
 * Each key is also the name of the fixture file, without its ending.
 */
interface Fixtures {
  'live-table': LiveTable;
  'source-records': SourceRecords;
  'product-source': ProductSource;
}

async function fixture<Name extends keyof Fixtures>(
  name: Name,
  { root }: Sidecar,
): Promise<Fixtures[Name] | undefined> {
  const file = join(root, `runtime/sidecar-fixtures/${name}.json`);
  return (await readJson(file, { limit: LARGEST_FIXTURE })) as Fixtures[Name] | undefined;
}

/**
 * Returns the error instead of throwing it, so that the callers' own throw ends their branch for
 * the type checker.
 */
function noTable(): Error {
  return refuse('飞书中找不到这张来源表，请核对表格地址', 'not_found');
}

/** Writes the source table and the photos of the sample product. */
async function writeProduct(sidecar: Sidecar): Promise<ProductSource> {
  const folder = join(sidecar.root, 'runtime/sop-api/source-reads/products', PRODUCT_KEY);
  const table = sampleSourceTable(timestamp(sidecar).slice(0, 10));
  const source_path = join(folder, '来源表.json');
  // The folder depends only on the root and the product key, so a later call replaces the same
  // files.
  await replaceFile(source_path, JSON.stringify(table));
  const image_paths: string[] = [];
  for (const [name, png] of await drawSamplePhotos()) {
    const path = join(folder, name);
    await replaceFile(path, png);
    image_paths.push(path);
  }
  return {
    source_path,
    name: table.name,
    sku_count: table.skus.length,
    source_url: table.source_url,
    product_keys: [PRODUCT_KEY],
    warnings: [],
    image_paths,
  };
}
