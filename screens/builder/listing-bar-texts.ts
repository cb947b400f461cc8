import { type DraftForm, targetStores } from '../../contract/listings/drafts.ts';
import type { CheckIssue, ListingReadiness } from '../../contract/readiness/index.ts';
import { type StoreRecord, shortStoreName } from '../../contract/stores.ts';
import { priceRange } from './store-prices-and-stocks.ts';

/** More would push the number of SKUs out of the line. */
const MOST_STORES = 8;
const MOST_MISSING = 3;

/** Where the product will be sold, and for how much. The stores are named: they may have been chosen by default. */
export function salesLine(form: DraftForm, stores: StoreRecord[] | null): string {
  const ids = targetStores(form);
  const skus = [`${form.skus?.length ?? 0} 个SKU`, priceRange(form)].filter(Boolean).join(' · ');
  if (ids.length === 0) return `${skus}，还没有选择店铺`;
  if (!stores) return `在 ${ids.length} 家店铺上架 ${skus}`;
  const names = ids.slice(0, MOST_STORES).map(id => {
    const store = stores.find(({ record_id }) => record_id === id);
    return (store && shortStoreName(store)) || '未知店铺';
  });
  const others = ids.length > MOST_STORES ? `等 ${ids.length} 家店铺` : ' ';
  return `在 ${names.join('、')}${others}上架 ${skus}`;
}

/** What the product still lacks, in short: the first things by their names, and how many there are. */
export function missingLine(missing: CheckIssue[]): string {
  const names = [...new Set(missing.map(nameOf))];
  const others = names.length > MOST_MISSING ? '…' : '';
  return `还差 ${missing.length} 项：${names.slice(0, MOST_MISSING).join('、')}${others}`;
}

const OF_SKU = /^(第 \d+ 个SKU)?(?:SKU)?(“.*”)：.*?(价格|图片|库存|规格)/;

function nameOf({ attribute, message }: CheckIssue): string {
  const [, unnamed, name, field] = OF_SKU.exec(message) ?? [];
  if (field) return `${unnamed ?? name}的${field}`;
  return attribute || (message.split(/[：“]/)[0] ?? '').replace(/^(缺少|还没有选择)/, '');
}

export function imagesLine({ summary: { main, detail } }: ListingReadiness): string {
  return `主图 ${main} 张 · 详情图 ${detail} 张`;
}
