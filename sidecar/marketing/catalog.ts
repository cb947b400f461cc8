/*
 * Lists the products of one store from which a marketing plan can choose. The publishing tasks of
 * the store are the source: each one with a product id becomes an item, priced from the form it
 * was listed with. The publishing record of the task adds the date, by which the items are sorted.
 * An example made from the store's own record follows them.
 */
import type { DraftForm } from '../../contract/listings/drafts.ts';
import { storeOffer } from '../../contract/listings/drafts.ts';
import type { MarketingCatalog, MarketingProduct } from '../../contract/marketing.ts';
import { requiredText } from '../../contract/payload.ts';
import { productCode } from '../../contract/skus/codes.ts';
import { skuLabel } from '../../contract/skus/shown-name.ts';
import type { Records } from '../database.ts';
import { readListedForm } from '../drafts/records.ts';
import type { Sidecar } from '../sidecar.ts';
import { findStore, type Store } from '../stores.ts';
import { readListing } from '../tasks/link-listings.ts';
import { readExecution } from '../tasks/publish-steps.ts';
import { readTasks, type Task } from '../tasks/task-records.ts';

/** The products that this program has published in a store, the newest first, and an example that every store has. */
export function readCatalog(request: { store_id: string }, { records }: Sidecar): MarketingCatalog {
  const store = findStore(records, requiredText(request, 'store_id'));
  const published = readTasks(records)
    .filter(task => task.store_record_id === store.record_id)
    // Also when a later attempt to publish it again has failed.
    .filter(({ product_id }) => product_id !== '')
    .map(task => publishedProduct(task, records))
    .toSorted((one, other) => other.published_at.localeCompare(one.published_at));
  // The example is added after sorting, so it stays last whatever its date, and the message counts
  // it apart.
  return {
    store_id: store.record_id,
    items: [...published, exampleProduct(store)],
    available: true,
    message: `你发布到示例店铺的商品 ${published.length} 个，软件自带的示例 1 个。`,
    records_read: true,
  };
}

function publishedProduct(task: Task, records: Records): MarketingProduct {
  // A link has a listing of its own, other products go by the form of their draft.
  const form = task.link ? readListing(records, task.link)?.form : readListedForm(records, task.draft_id);
  // The record may belong to another attempt than the one that made this product. Then the date
  // stays empty, which sorts the product last.
  const execution = readExecution(records, task.key);
  // Without a form there are no SKUs, and the three prices are null.
  return {
    product_id: task.product_id,
    name: task.link?.title ?? task.product_name,
    attribute: productCode({ code: task.product_code }),
    published_at: execution?.product_id === task.product_id ? execution.finished_at : '',
    ...pricedSkus(form ?? {}, task.store_record_id),
  };
}

/** With the prices that the SKUs have in this store. */
function pricedSkus(form: DraftForm, storeId: string) {
  // The store's own price goes before the general one: 30 with an override of 28 gives 28 in that
  // store.
  const priced = (form.skus ?? []).map(sku => ({
    id: sku.id,
    name: skuLabel(sku),
    task_sku_code: sku.code,
    price: storeOffer(sku, form, storeId).price,
  }));
  return { ...priceRange(priced), skus: priced };
}

function priceRange(skus: { price: number | null }[]) {
  // Leaves out SKUs without a price but keeps a zero. From 28, null and 40 come a lowest price of
  // 28, a highest of 40 and 28 as the single price.
  const prices = skus.flatMap(({ price }) => price ?? []);
  // The minimum of no numbers would be Infinity.
  if (prices.length === 0) return { price_min: null, price_max: null, price: null };
  const price_min = Math.min(...prices);
  return { price_min, price_max: Math.max(...prices), price: price_min };
}

function exampleProduct({ record_id, fields }: Store): MarketingProduct {
  // A store without a number uses its record id, as in SAMPLE-recstore01.
  const code = `SAMPLE-${fields.店铺编号 ?? record_id}`;
  const skus = [
    { id: `${code}-1`, name: '白色 / 350ml', task_sku_code: `${code}-1`, price: 29.9 },
    { id: `${code}-2`, name: '蓝色 / 450ml', task_sku_code: `${code}-2`, price: 35.9 },
  ];
  // For recstore01 the digits 01 are filled up to 0001, which gives the product id 76009000001.
  return {
    // The same in every read: a plan finds its products by it.
    product_id: `7600900${record_id.replace(/\D/g, '').padStart(4, '0')}`,
    name: '示例商品 陶瓷马克杯',
    attribute: code,
    published_at: '2026-12-01T02:00:00.000Z',
    ...priceRange(skus),
    skus,
  };
}
