/*
 * Draws the stores as a table whose rows can be selected, checked, grouped or given the identity
 * that a check found. It holds no state: selection, results and the busy flag come in as props,
 * and clicks go out through callbacks. Each row joins a store record with the check result filed
 * under the same record id, which is missing until that store has been checked.
 */
import { Table, type TableColumnType, Tooltip } from 'antd';
import { type StoreRecord, storeCode, storeEnabled, storeName } from '../../contract/stores.ts';
import { RowActions, RowButton } from '../kit/page/index.ts';
import { NO_GROUP, storeGroup } from '../kit/store-filter.ts';
import { ToneTag } from '../kit/tone-tag.tsx';
import { BUSY } from './check-controls.tsx';
import type { LoginCheckState, StoreVerifyResult } from './login-check.ts';
import { LoginStatusCell } from './login-status-cell.tsx';

interface Props extends Pick<LoginCheckState, 'results' | 'busy'> {
  stores: StoreRecord[];
  selectedIds: string[];
  onSelect: (ids: string[]) => void;
  onCheck: (store: StoreRecord) => void;
  onGroup: (store: StoreRecord) => void;
  onConfirmIdentity: (store: StoreRecord, result: StoreVerifyResult) => void;
}

/** Below this width, the table scrolls sideways. */
const NARROWEST = 860;

/**
 * `row` gathers what the Actions cells need, so it can be spread into each of them. `results` and
 * `busy` are also read here.
 */
export function StoreTable({ stores, selectedIds, onSelect, ...row }: Props) {
  const { results, busy } = row;
  const columns: TableColumnType<StoreRecord>[] = [
    { title: '店铺编号', width: 76, fixed: 'start', render: (_, store) => storeCode(store) },
    { title: '店铺', className: 'store-name', width: '18%', render: (_, store) => storeName(store) },
    { title: '分组', width: 88, render: (_, store) => storeGroup(store) || NO_GROUP },
    { title: '平台身份', width: 104, render: (_, store) => <Identity store={store} /> },
    {
      title: '登录核验',
      // The only column without a width, so the fixed layout gives it the rest. At 860 px the
      // pixel columns and the checkboxes take 548 and the 18% takes about 155, which leaves about
      // 157.
      render: (_, store) => <LoginStatusCell store={store} result={results[store.record_id]} />,
    },
    {
      title: '启用',
      width: 56,
      render: (_, store) =>
        storeEnabled(store) ? <ToneTag color="green">是</ToneTag> : <ToneTag>否</ToneTag>,
    },
    { title: '操作', width: 188, render: (_, store) => <Actions store={store} {...row} /> },
  ];
  return (
    <Table<StoreRecord>
      className="store-table"
      size="small"
      rowKey="record_id"
      tableLayout="fixed"
      pagination={false}
      scroll={{ x: NARROWEST }}
      columns={columns}
      dataSource={stores}
      rowClassName={store => (storeEnabled(store) ? '' : 'store-disabled')}
      rowSelection={{
        columnWidth: 36,
        selectedRowKeys: selectedIds,
        onChange: keys => onSelect(keys.map(String)),
        // The selection can't change during a run, and the checkbox in the header passes over
        // disabled rows.
        getCheckboxProps: store => ({ disabled: busy, 'aria-label': `选择${storeName(store)}` }),
      }}
    />
  );
}

function Identity({ store: { platform_identity, binding_note } }: { store: StoreRecord }) {
  if (!platform_identity)
    return (
      <Tooltip title={binding_note}>
        <ToneTag>未保存</ToneTag>
      </Tooltip>
    );
  return (
    <Tooltip title={platform_identity.platform_name}>
      <ToneTag color="green">{platform_identity.platform_id}</ToneTag>
    </Tooltip>
  );
}

type RowProps = Pick<Props, 'results' | 'busy' | 'onCheck' | 'onGroup' | 'onConfirmIdentity'>;

function Actions({
  store,
  results,
  busy,
  onCheck,
  onGroup,
  onConfirmIdentity,
}: RowProps & { store: StoreRecord }) {
  const name = storeName(store);
  const result = results[store.record_id];
  // Offered only if the check found a shop and the store has none to expect. A `mismatch` with a
  // found id gets no button. The condition also proves to the type checker that `result` exists in
  // the click handler.
  const unsaved = result?.status === 'identity_unbound' && result.actual_id && !result.expected_id;
  const button = { disabled: busy, disabledReason: BUSY };
  return (
    <RowActions>
      <RowButton {...button} aria-label={`核验 ${name}`} onClick={() => onCheck(store)}>
        核验
      </RowButton>
      <RowButton {...button} aria-label={`分组 ${name}`} onClick={() => onGroup(store)}>
        分组
      </RowButton>
      {unsaved && (
        <RowButton
          {...button}
          aria-label={`保存身份 ${name}`}
          onClick={() => onConfirmIdentity(store, result)}
        >
          保存身份
        </RowButton>
      )}
    </RowActions>
  );
}
