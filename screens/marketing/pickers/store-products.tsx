/*
 * Shows one store's catalog as a table with a search field, and turns ticks in it into changes of
 * the plan's items. useCatalog delivers the products, the query narrows them, and the narrowed
 * list feeds the table as well as the button that adds all. The choice isn't held here: it comes
 * in as `picked`, which may hold items of other stores too, and each change goes back through
 * `pick` as a complete new list. So whatever builds that list has to carry the other stores' items
 * along.
 */
import { Input, Table, type TableColumnType } from 'antd';
import { useRef, useState } from 'react';
import type {
  MarketingCatalog,
  MarketingItem,
  MarketingPlanForm,
  MarketingProduct,
} from '../../../contract/marketing.ts';
import { amountText } from '../../../contract/money.ts';
import { type StoreRecord, storeLabel } from '../../../contract/stores.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { ListTime } from '../../kit/list-time.tsx';
import { EmptyState, FailedState, NoMatchState, ReadContent } from '../../kit/page/index.ts';
import { newMarketingItem } from '../new-item.ts';
import { matchesProductQuery } from './matches-product-query.ts';
import { useCatalog } from './use-catalog.ts';

interface Props {
  store: StoreRecord;
  form: MarketingPlanForm;
  picked: MarketingItem[];
  pick(items: MarketingItem[]): void;
}

/**
 * Shown for fields that are empty or null, which is also what useCatalog fills in when the answer
 * leaves them out.
 */
const UNKNOWN = '未知';

/**
 * The widths add up to 636. With the 36 of the checkbox column, that makes the 672 of the table's
 * `scroll.x`, so a changed width needs a change there too.
 */
const COLUMNS: TableColumnType<MarketingProduct>[] = [
  { title: '商品', dataIndex: 'name', width: 196, fixed: 'start', ellipsis: true },
  { title: '商品ID', dataIndex: 'product_id', width: 100 },
  { title: '货号', width: 104, ellipsis: true, render: (_, { attribute }) => attribute || UNKNOWN },
  {
    title: '发布记录时间',
    width: 116,
    // An untold time is an empty string, which must not reach ListTime as a time.
    render: (_, { published_at }) => (published_at ? <ListTime time={published_at} /> : UNKNOWN),
  },
  { title: '价格（元）', width: 120, align: 'end', render: (_, product) => priceText(product) },
];

/** The products of one store, to be added to the plan and taken out of it. */
export function StoreProducts({ store, form, picked, pick }: Props) {
  const [query, setQuery] = useState('');
  // The box that scrolls. The sticky table header is bound to it instead of the window.
  const scrolled = useRef<HTMLDivElement>(null);
  const { content, failure, reading, read } = useCatalog(store.record_id);
  // Empty until the catalog has been read, so the code below needs no check for that.
  const found = content?.items.filter(product => matchesProductQuery(product, query)) ?? [];
  // What remains when everything of this store is taken out. That includes items which the search
  // hides at the moment.
  const others = picked.filter(({ store_id }) => store_id !== store.record_id);
  // Only this store's items count here. A product of another store with the same ID must not tick
  // a row.
  const pickedIds = picked
    .filter(({ store_id }) => store_id === store.record_id)
    .map(({ product_id }) => product_id);

  /** Makes the choice among the products that are found. Items that are chosen already keep their discounts. */
  function choose(productIds: readonly unknown[]): void {
    // Only found products can be dropped, so a search never removes what it hides. With 1 and 2
    // picked and 2 and 3 found, a choice of [3] drops 2, adds 3 and leaves 1 alone.
    const dropped = found.filter(({ product_id }) => !productIds.includes(product_id));
    const added = found.filter(
      ({ product_id }) => productIds.includes(product_id) && !pickedIds.includes(product_id),
    );
    // Compares the store as well as the ID, so that the same ID in another store stays in the
    // plan.
    const isKept = ({ store_id, product_id }: MarketingItem) =>
      store_id !== store.record_id || !dropped.some(product => product.product_id === product_id);
    // Kept items are passed on as the same objects in their old order. New ones follow in the
    // order of the table.
    pick([...picked.filter(isKept), ...added.map(product => newMarketingItem(product, store, form))]);
  }

  return (
    <section className="product-picker-products" aria-label="商品">
      <div className="controls">
        <h3>{storeLabel(store)}</h3>
        <div className="controls-end">
          <ActionButton
            size="small"
            icon={null}
            disabled={reading || !content?.available}
            disabledReason={reading ? '正在读取商品，请稍候' : '商品没有读全，请逐个勾选'}
            onClick={() => choose(found.map(({ product_id }) => product_id))}
          >
            全部加入
          </ActionButton>
          <ActionButton size="small" icon={null} onClick={() => pick(others)}>
            全部移出
          </ActionButton>
        </div>
      </div>
      <Input
        aria-label="搜索商品"
        placeholder="商品名称或ID，多个ID用逗号或空格分隔"
        allowClear
        value={query}
        onChange={({ target }) => setQuery(target.value)}
      />
      <div ref={scrolled} className="product-picker-scroll">
        <ReadContent name="商品" content={content} failure={failure} read={read}>
          {catalog => (
            <>
              {catalog.message && <p className="hint">{catalog.message}</p>}
              {found.length > 0 ? (
                <Table<MarketingProduct>
                  size="small"
                  rowKey="product_id"
                  columns={COLUMNS}
                  dataSource={found}
                  tableLayout="fixed"
                  scroll={{ x: 672 }}
                  sticky={{ getContainer: () => scrolled.current as HTMLDivElement }}
                  pagination={{ pageSize: 10, hideOnSinglePage: true, showSizeChanger: false }}
                  rowSelection={{
                    columnWidth: 36,
                    selectedRowKeys: pickedIds,
                    onChange: choose,
                    getCheckboxProps: ({ name }) => ({ 'aria-label': `选择${name}` }),
                  }}
                />
              ) : (
                <NothingFound catalog={catalog} read={read} resetFilter={() => setQuery('')} />
              )}
            </>
          )}
        </ReadContent>
      </div>
    </section>
  );
}

interface NothingFoundProps {
  catalog: MarketingCatalog;
  read(): unknown;
  resetFilter(): void;
}

/**
 * Tells apart three reasons for an empty table: the search excludes everything, the store has no
 * products, or its records couldn't be read. An answer without `records_read` counts as the last,
 * since useCatalog sets it to false.
 */
function NothingFound({ catalog, read, resetFilter }: NothingFoundProps) {
  if (catalog.items.length > 0) return <NoMatchState title="没有符合条件的商品" resetFilter={resetFilter} />;
  return catalog.records_read ? (
    <EmptyState title="这家店铺还没有商品" text="商品上架后会显示在这里。" />
  ) : (
    <FailedState title="没能读到这家店铺的商品" reason="暂时读不到上架记录。" retry={read} />
  );
}

/**
 * The set joins ends that read the same: 15.9 and 15.9 give one price, 15.9 and 20 give a range
 * with ～ between them. If both ends are null, the word for unknown stands there once.
 */
function priceText({ price_min, price_max }: MarketingProduct): string {
  const ends = [price_min, price_max].map(price => (price === null ? UNKNOWN : amountText(price)));
  return [...new Set(ends)].join('～');
}
