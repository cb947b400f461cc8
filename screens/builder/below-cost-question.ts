import { type DraftForm, type DraftSku, storeOffer, targetStores } from '../../contract/listings/drafts.ts';
import { yuanText } from '../../contract/money.ts';
import { isSoldAtLoss } from '../../contract/readiness/skus.ts';
import { skuLabel } from '../../contract/skus/shown-name.ts';
import { type StoreRecord, shortStoreName } from '../../contract/stores.ts';
import type { Question } from '../kit/actions/index.ts';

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

/** The SKUs whose price is below their cost, each with the stores where it is. */
export function soldAtLoss(form: DraftForm): { sku: DraftSku; price: number; stores: string[] }[] {
  return (form.skus ?? []).flatMap(sku => {
    const offers = targetStores(form).map(store => ({ store, ...storeOffer(sku, form, store) }));
    const losses = offers.filter(({ price }) => isSoldAtLoss({ ...sku, price }));
    return [...Map.groupBy(losses, ({ price }) => Number(price))].map(([price, same]) => ({
      sku,
      price,
      stores: same.map(({ store }) => store),
    }));
  });
}
