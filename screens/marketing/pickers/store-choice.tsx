/*
 * Lists the stores that pass a text search and a group filter, as buttons that open a store's
 * products. Only the filter is kept here. The open store belongs to the parent: it comes in as
 * `current` and changes through `choose`. So filtering doesn't switch stores, and the open one can
 * be missing from the list while its products stay in view.
 */
import { Input, Select } from 'antd';
import { useState } from 'react';
import type { MarketingItem } from '../../../contract/marketing.ts';
import { type StoreRecord, storeLabel } from '../../../contract/stores.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { groupOptions, type StoreFilter, shownStores } from '../../kit/store-filter.ts';

interface Props {
  stores: readonly StoreRecord[];
  /**
   * The items of all stores, not just of the open one, since each button shows its own count.
   */
  picked: readonly MarketingItem[];
  current: string | undefined;
  choose(storeId: string): void;
}

export function StoreChoice({ stores, picked, current, choose }: Props) {
  const [filter, setFilter] = useState<StoreFilter>({ search: '' });
  const shown = shownStores(stores, filter);
  return (
    <section className="product-picker-stores" aria-label="店铺">
      <Input
        aria-label="搜索店铺"
        placeholder="搜索店铺"
        allowClear
        value={filter.search}
        onChange={({ target }) => setFilter({ ...filter, search: target.value })}
      />
      <Select
        aria-label="筛选分组"
        placeholder="全部分组"
        allowClear
        options={groupOptions(stores)}
        value={filter.group}
        onChange={group => setFilter({ ...filter, group })}
      />
      <div className="product-picker-scroll">
        {shown.map(store => {
          const { record_id } = store;
          // Counts products, not their SKUs: two items of store `a` and one of `b` give 2 and 1.
          const count = picked.filter(({ store_id }) => store_id === record_id).length;
          return (
            <ActionButton
              key={record_id}
              type="text"
              block
              icon={null}
              aria-pressed={record_id === current}
              title={storeLabel(store)}
              onClick={() => choose(record_id)}
            >
              <span>{storeLabel(store)}</span>
              {/* “0” would read as if the store had no products. */}
              {count > 0 && <span>（{count}）</span>}
            </ActionButton>
          );
        })}
        {shown.length === 0 && <p className="hint">没有符合条件的店铺</p>}
      </div>
    </section>
  );
}
