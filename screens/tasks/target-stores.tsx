import { type StoreRecord, storeField, storeLabel } from '../../contract/stores.ts';
import { type StoreOption, StoreSelect } from '../kit/store-select.tsx';
import { allowed } from './allowed-actions.ts';
import { useBoard, useTaskBoard } from './use-board.ts';

/** The stores in which the selected products are published. */
export function TargetStores() {
  const board = useTaskBoard();
  const mayChoose = useBoard(allowed.chooseStores);
  const hasSelection = useBoard(state => state.selectedRecordIds.length > 0);
  const stores = useBoard(state => state.storeOptions);
  const published = useBoard(state => state.publishedStoreIds);
  const targets = useBoard(state => state.targetStoreIds);
  const options = stores.map(store => storeOption(store, published.includes(store.record_id)));

  const choose = (shown: string[]) => {
    // A store that can't be chosen for these products stays chosen for the next ones.
    const hidden = board.state().chosenStoreIds.filter(id => !targets.includes(id) && !shown.includes(id));
    board.change({ chosenStoreIds: shown.length > 0 ? [...shown, ...hidden] : [] });
  };
  return (
    <StoreSelect
      id="task-stores"
      label="目标店铺"
      placeholder={hasSelection ? '选择目标店铺' : '先勾选商品，再选店铺'}
      disabled={!mayChoose}
      options={options}
      // The chosen stores stay for the next products. Until there are some, the field says what comes first.
      value={hasSelection ? [...targets] : []}
      change={choose}
    />
  );
}

function storeOption(store: StoreRecord, published: boolean): StoreOption {
  const named = Boolean(storeField(store, '店铺后台名称'));
  return {
    value: store.record_id,
    label: `${named ? storeLabel(store) : '未命名店铺'}${published ? '（已上架）' : ''}`,
    disabled: !named || published,
  };
}
