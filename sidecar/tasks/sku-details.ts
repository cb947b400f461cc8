/*
 * Answers two questions about the product behind a task: what its SKUs cost in which store, and
 * which image file shows it. Both look up the draft by the id of the product record, refuse when
 * there is none, and write nothing.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Draft, DraftSku } from '../../contract/listings/drafts.ts';
import { requiredText } from '../../contract/payload.ts';
import { DRAFT_GONE } from '../../contract/recognized-messages.ts';
import { skuLabel } from '../../contract/skus/shown-name.ts';
import { shortStoreName } from '../../contract/stores.ts';
import type { TaskSku, TaskSkuDetails, ThumbnailReply } from '../../contract/tasks.ts';
import type { Records } from '../database.ts';
import { imageFolder } from '../drafts/image-files.ts';
import { previewFile } from '../drafts/previews.ts';
import { readProductDraft } from '../drafts/records.ts';
import { refuse } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { readStores } from '../stores.ts';

export const detailCommands = {
  'tasks.sku_details': listSkus,
  'tasks.thumbnail': findThumbnail,
} satisfies Answers;

function listSkus(request: { record_id: string }, { records }: Sidecar): TaskSkuDetails {
  const { code, form } = draftOf(requiredText(request, 'record_id'), records);
  const offers = form.store_overrides ?? {};
  // Stores without an override drop out here. The rest keep the order of the store list.
  const stores = readStores(records).filter(({ record_id }) => offers[record_id]);
  const skus = (form.skus ?? []).map(sku => {
    // An override can lack a price and is then left out. A price of 0 would still be listed.
    const store_prices = stores.flatMap(store => {
      const price = offers[store.record_id]?.[sku.id]?.price;
      return price === undefined ? [] : [{ store: shortStoreName(store), price }];
    });
    // Spreading `false` adds nothing, so a SKU without store prices has no `store_prices` key at
    // all, not an empty list.
    return { ...skuRow(sku, Object.values(offers)), ...(store_prices.length > 0 && { store_prices }) };
  });
  return { title: form.title || code, skus, rows: skus };
}

/**
 * `shared` asks for an override of any kind, `store_prices` for a price. A SKU with an override
 * that sets no price is therefore not shared and yet lists no prices.
 */
function skuRow(sku: DraftSku, storeValues: (Record<string, object> | null)[]): TaskSku {
  const { id, code, price, stock, source_specification } = sku;
  const wording = skuLabel(sku);
  return {
    id,
    code,
    source_text: String(source_specification || wording),
    wording,
    price,
    stock,
    shared: !storeValues.some(own => own?.[id]),
  };
}

/** The first main image of the product. Its small preview is used when there is one: the page shows a hundred. */
function findThumbnail(request: { record_id: string }, { root, records }: Sidecar): ThumbnailReply {
  const { id, assets } = draftOf(requiredText(request, 'record_id'), records);
  const image = assets.find(({ category }) => category === 'main');
  if (!image) return { state: 'failed' };
  const path = join(imageFolder(root, id), image.file);
  const preview = previewFile(path);
  // The preview may not exist, and then the page gets the full image.
  return { state: 'ready', path: existsSync(preview) ? preview : path };
}

function draftOf(recordId: string, records: Records): Draft {
  const draft = readProductDraft(records, recordId);
  if (!draft) throw refuse(DRAFT_GONE, 'not_found');
  return draft;
}
