/*
 * Shows computed prices in a modal and writes them into the form when the seller accepts. On each
 * render the old prices are compared with the draft's present ones, and the new ones are checked
 * against the allowed range. One outdated or refused price blocks the whole set, so prices are
 * never applied in part. Accepting sends a patch that works by SKU id and then calls `close`; the
 * parent owns the prices and clears them there.
 */
import { Alert, Table, type TableProps } from 'antd';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { amountText, MOST_CENTS, yuan, yuanText } from '../../../contract/money.ts';
import { ActionModal } from '../../kit/actions/index.ts';
import { type ChangeForm, eachSku } from '../draft-editor/index.ts';
import { type ChangedPrice, isValidPrice } from './price-change.ts';

interface Props {
  /** Null while there is nothing to show. */
  prices: ChangedPrice[] | null;
  /**
   * All SKUs of the draft, not just those in the preview.
   */
  skus: DraftSku[];
  editable: boolean;
  apply: ChangeForm;
  close(): void;
}

const COLUMNS: TableProps<ChangedPrice>['columns'] = [
  { title: '规格', dataIndex: 'label' },
  { title: '原价', width: 130, align: 'right', render: (_, { before }) => amountText(before) },
  {
    title: '新价',
    width: 130,
    align: 'right',
    // `price.cents` is turned back into yuan for display. A refused price is shown too, in its own
    // style, so that the seller can find it.
    render: (_, price) => (
      <span className={isValidPrice(price) ? 'price-tool-new' : 'price-tool-refusal'}>
        {amountText(yuan(price.cents))}
      </span>
    ),
  },
];

/** Shows old and new prices. They can be applied as long as no old price has changed. */
export function PricePreview({ prices, skus, editable, apply, close }: Props) {
  const shown = prices ?? [];
  // A SKU that was removed counts as changed, because no entry has its id. Changes to SKUs outside
  // the preview don't matter.
  const current = shown.every(({ id, before }) => skus.some(sku => sku.id === id && sku.price === before));
  const refused = shown.filter(price => !isValidPrice(price)).length;

  const applyPrices = () => {
    // The form holds yuan, so 1149 cents become 11.49 here.
    const prices = new Map(shown.map(({ id, cents }) => [id, yuan(cents)]));
    // SKUs without an entry in the map keep the price they have when the patch is applied.
    apply(eachSku((sku): DraftSku => ({ ...sku, price: prices.get(sku.id) ?? sku.price })));
    close();
  };

  return (
    <ActionModal
      title="应用新价格"
      open={prices !== null}
      okText="应用价格"
      cancelText="取消"
      okButtonProps={{ disabled: !editable || !current || refused > 0 }}
      onOk={applyPrices}
      onCancel={close}
    >
      <div className="price-tool-preview">
        {refused === 0 && <p>将修改 {shown.length} 个SKU的价格。</p>}
        {!current && <Alert type="warning" showIcon title="预览后有SKU的价格变了，请取消后重新预览。" />}
        {refused > 0 && (
          <Alert
            type="error"
            showIcon
            title={`有 ${refused} 个SKU的新价不能用：价格要大于 0，不超过 ${yuanText(yuan(MOST_CENTS))}`}
          />
        )}
        <Table
          size="small"
          rowKey="id"
          columns={COLUMNS}
          dataSource={shown}
          pagination={{ pageSize: 5, hideOnSinglePage: true, showSizeChanger: false }}
        />
      </div>
    </ActionModal>
  );
}
