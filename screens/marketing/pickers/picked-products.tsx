import type { MarketingItem } from '../../../contract/marketing.ts';
import { type StoreRecord, storeLabel } from '../../../contract/stores.ts';
import { marketingItemKey } from '../items.ts';

interface Props {
  stores: readonly StoreRecord[];
  picked: readonly MarketingItem[];
}

/** All that is chosen, in the order of the stores. */
export function PickedProducts({ stores, picked }: Props) {
  const items = Map.groupBy(picked, ({ store_id }) => store_id);
  const listed = stores.map(({ record_id }) => record_id).filter(id => items.has(id));
  return (
    <section className="product-picker-picked product-picker-scroll" aria-label="已选商品">
      <strong>{`已选 ${items.size}家 / ${picked.length}件`}</strong>
      {/* A store that has left the list can still have products in the plan. */}
      {[...new Set([...listed, ...items.keys()])].map(storeId => (
        <div key={storeId}>
          <h3>
            {storeLabel(stores.find(({ record_id }) => record_id === storeId)) ||
              items.get(storeId)?.[0]?.store_name}
          </h3>
          {items.get(storeId)?.map(item => (
            <p key={marketingItemKey(item)}>
              <span title={item.name}>{item.name}</span>
              <small>{item.product_id}</small>
            </p>
          ))}
        </div>
      ))}
    </section>
  );
}
