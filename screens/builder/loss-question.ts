import { type DraftForm, skuLabel, targetStores } from '../../contract/listings/drafts.ts';
import { yuanText } from '../../contract/money.ts';
import { type StoreRecord, shortStoreName } from '../../contract/stores.ts';
import type { Question } from '../kit/actions/index.ts';
import { soldAtLoss } from './store-prices-and-stocks.ts';

/** More would hide the first. */
const MOST_NAMED = 3;

/** Asked before a store gets a price that is lower than what the goods and their shipping cost: it may be a typing error. */
export function questionAboutLoss(form: DraftForm, stores: StoreRecord[] | null): Question | undefined {
  const losses = soldAtLoss(form);
  if (losses.length === 0) return undefined;
  const everywhere = targetStores(form).length;
  const named = losses.slice(0, MOST_NAMED).map(({ sku, price, stores: ids }) => {
    const places = stores?.filter(({ record_id }) => ids.includes(record_id)).map(shortStoreName) ?? [];
    const place = ids.length < everywhere ? `在 ${places.join('、')} ` : '';
    return `“${skuLabel(sku)}”${place}卖 ${yuanText(price)}`;
  });
  const more = losses.length > MOST_NAMED ? `等 ${losses.length} 处` : '';
  return {
    title: '按亏本的价格上架？',
    content: `${named.join('，')}${more}，低于成本和运费。`,
    okText: '按这个价格上架',
    cancelText: '返回',
  };
}
