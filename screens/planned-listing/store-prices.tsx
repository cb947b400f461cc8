/*
 * Draws a table with one row per SKU, where a single store can be given its own price and stock.
 * It keeps no state of its own: what a row shows comes from `store_overrides` in the draft's form,
 * looked up by store and then by SKU. A cell turns its text into a change, `withStoreOffer` makes
 * an edit of it, and the editor applies that to the form. A cell without a value of its own stays
 * empty and shows the SKU's general value as its placeholder.
 */
import type { Draft } from '../../contract/listings/drafts.ts';
import { amountText, LOSS, typedPrice } from '../../contract/money.ts';
import { isSoldAtLoss } from '../../contract/readiness/skus.ts';
import { skuLabel } from '../../contract/skus/shown-name.ts';
import type { DraftEditor } from '../builder/draft-editor/index.ts';
import { withStoreOffer } from '../builder/store-prices-and-stocks.ts';
import { TextCell } from '../kit/sku-table/index.ts';
import { StatusTag } from '../kit/state-colors.tsx';
import { typedStock } from '../kit/typed-counts.ts';

interface Props {
  /** The store's id. */
  store: string;
  /**
   * Only for display, in the table's head and its label. Edits go by the id in `store`.
   */
  name: string;
  draft: Draft;
  editable: boolean;
  editor: DraftEditor;
}

/** What one store charges, and what it has, where that differs from the others. */
export function StorePrices({ store, name, draft, editable, editor }: Props) {
  const { skus = [], store_overrides } = draft.form;
  return (
    <>
      <p className="hint">只填和“全部店铺”不同的价格或库存；清空后恢复默认值。</p>
      <div className="sku-scroll store-scroll">
        <table className="plain-table store-prices" aria-label={`${name}的价格与库存`}>
          <thead>
            <tr>
              {/* While the seller scrolls, only the head says which store's prices these are. */}
              <th>{name}</th>
              <th className="store-price">价格（元）</th>
              <th className="store-price">库存</th>
              <th>状态</th>
            </tr>
          </thead>
          <tbody>
            {skus.map((sku, index) => {
              // Undefined while the store has nothing of its own for this SKU. The row then has
              // empty cells and the default tag.
              const own = store_overrides?.[store]?.[sku.id];
              // The store's price takes the place of the SKU's for this test. Without an own price
              // there is no loss tag here, whatever the general price is. The comparison with
              // undefined lets a price of 0 be tested too.
              const isLoss = own?.price !== undefined && isSoldAtLoss({ ...sku, price: own.price });
              const field = {
                sku: sku.id,
                number: index + 1,
                disabled: !editable,
              };
              // Each cell sends only its own key. An emptied one, or one with nothing but spaces,
              // sends undefined and not 0, because 0 would be a value of the store's own.
              const set = (change: NonNullable<typeof own>) =>
                editor.editBuilderForm(withStoreOffer(store, sku.id, change));
              return (
                <tr key={sku.id} data-sku-id={sku.id}>
                  <td>{skuLabel(sku)}</td>
                  <td>
                    <TextCell
                      {...field}
                      column="店铺价格"
                      inputMode="decimal"
                      placeholder={sku.price === null ? '默认' : amountText(sku.price)}
                      value={own?.price?.toFixed(2) ?? ''}
                      send={text => set({ price: text.trim() ? typedPrice(text) : undefined })}
                    />
                  </td>
                  <td>
                    <TextCell
                      {...field}
                      column="店铺库存"
                      inputMode="numeric"
                      placeholder={String(sku.stock)}
                      value={String(own?.stock ?? '')}
                      send={text => set({ stock: text.trim() ? typedStock(text) : undefined })}
                    />
                  </td>
                  <td>
                    <StatusTag kind={own ? 'info' : 'neutral'}>{own ? '单独设置' : '默认值'}</StatusTag>{' '}
                    {isLoss && <StatusTag kind="warning">{LOSS}</StatusTag>}
                  </td>
                </tr>
              );
            })}
          </tbody>
        </table>
      </div>
    </>
  );
}
