import { useState } from 'react';
import type { MarketingItem, MarketingPlanForm } from '../../../contract/marketing.ts';
import type { StoreRecord } from '../../../contract/stores.ts';
import { ActionModal, useFocusAfter } from '../../kit/actions/index.ts';
import { EmptyState } from '../../kit/page/index.ts';
import { PickedProducts } from './picked-products.tsx';
import { StoreChoice } from './store-choice.tsx';
import { StoreProducts } from './store-products.tsx';
import './pickers.css';

interface Props {
  stores: readonly StoreRecord[];
  form: MarketingPlanForm;
  onCancel(): void;
  /** Gets all items of the plan, those of other stores too. */
  onOk(items: MarketingItem[]): void;
}

/** The seller chooses, store by store, which products the plan is for. */
export function MarketingProductPicker({ stores, form, onCancel, onOk }: Props) {
  useFocusAfter();
  const [picked, setPicked] = useState(form.items);
  const [storeId, setStoreId] = useState('');
  const store = stores.find(({ record_id }) => record_id === storeId) ?? stores[0];
  return (
    <ActionModal
      open
      centered
      width="90%"
      title="选择参加活动的商品"
      okText="确认选择"
      // A click beside the dialog would drop what was chosen in all stores.
      mask={{ closable: false }}
      onCancel={onCancel}
      onOk={() => onOk(picked)}
    >
      <div className="product-picker">
        <StoreChoice stores={stores} picked={picked} current={store?.record_id} choose={setStoreId} />
        {/* Another one for each store, so that it begins with all products, at its first page. */}
        {store ? (
          <StoreProducts key={store.record_id} store={store} form={form} picked={picked} pick={setPicked} />
        ) : (
          <EmptyState title="还没有店铺" text="请先在飞书店铺表中添加，再到“店铺管理”点“刷新识别”。" />
        )}
        <PickedProducts stores={stores} picked={picked} />
      </div>
    </ActionModal>
  );
}
