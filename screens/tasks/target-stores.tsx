import { Select } from 'antd';
import { type StoreRecord, storeField, storeLabel } from '../../contract/stores.ts';
import { ActionButton } from '../kit/actions/index.ts';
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
  const open = options.filter(({ disabled }) => !disabled).map(({ value }) => value);

  const choose = (shown: string[]) => {
    // A store that can't be chosen for these products stays chosen for the next ones.
    const hidden = board.state().chosenStoreIds.filter(id => !targets.includes(id) && !shown.includes(id));
    board.change({ chosenStoreIds: shown.length > 0 ? [...shown, ...hidden] : [] });
  };
  return (
    <Select
      id="task-stores"
      className="task-stores"
      aria-label="目标店铺"
      mode="multiple"
      maxTagCount="responsive"
      maxTagPlaceholder={hidden => `+${hidden.length}`}
      placeholder={hasSelection ? '选择目标店铺' : '先勾选商品，再选店铺'}
      notFoundContent="没有可选的店铺"
      disabled={!mayChoose}
      showSearch={{ optionFilterProp: 'label' }}
      options={options}
      // The chosen stores stay for the next products. Until there are some, the field says what comes first.
      value={hasSelection ? [...targets] : []}
      onChange={choose}
      // Otherwise Tab would first choose or drop the store that is marked in the open list.
      onInputKeyDown={event => event.key === 'Tab' && event.stopPropagation()}
      popupRender={options => (
        <>
          {options}
          <ActionButton
            type="text"
            block
            // The field keeps the focus, so that Escape still closes the list.
            onMouseDown={event => event.preventDefault()}
            onClick={() => choose(open)}
          >
            全选
          </ActionButton>
        </>
      )}
    />
  );
}

function storeOption(store: StoreRecord, published: boolean) {
  const named = Boolean(storeField(store, '店铺后台名称'));
  return {
    value: store.record_id,
    label: `${named ? storeLabel(store) : '未命名店铺'}${published ? '（已上架）' : ''}`,
    disabled: !named || published,
  };
}
