import { Table, type TableColumnType } from 'antd';
import type { RunRecord } from '../../contract/runs.ts';
import { normalizeStoreCode } from '../../contract/stores.ts';
import { ActionButton } from '../kit/actions/index.ts';
import { redactSecrets } from '../kit/error-text.ts';
import { StatusTag } from '../kit/tones.tsx';
import type { RunRecords, RunRecordsState } from './run-records.ts';
import { RunTime } from './run-time.tsx';

interface Props extends Pick<RunRecordsState, 'busy' | 'hasMore'> {
  rows: readonly RunRecord[];
  records: RunRecords;
}

export function RunTable({ rows, hasMore, busy, records }: Props) {
  return (
    <>
      <Table<RunRecord>
        size="small"
        rowKey="id"
        tableLayout="fixed"
        sticky
        pagination={false}
        loading={{ spinning: busy, delay: 200 }}
        dataSource={rows}
        columns={columns(records)}
      />
      {hasMore && (
        <div className="run-more">
          <ActionButton icon={null} loading={busy} onClick={() => void records.loadMore()}>
            加载更多
          </ActionButton>
        </div>
      )}
    </>
  );
}

function columns(records: RunRecords): TableColumnType<RunRecord>[] {
  const all: TableColumnType<RunRecord>[] = [
    { title: '更新时间', width: 124, render: (_, { updated_at }) => <RunTime time={updated_at} /> },
    { title: '店铺', width: 80, render: (_, { store }) => normalizeStoreCode(store) },
    { title: '商品编码', dataIndex: 'product_code', width: 150, ellipsis: true },
    { title: '阶段', dataIndex: 'stage', width: 100 },
    { title: '状态', width: 100, render: (_, { status }) => <StatusTag status={status} /> },
    { title: '错误', render: (_, { error }) => error && <RunError text={redactSecrets(error)} /> },
    {
      title: '操作',
      width: 90,
      render: (_, { id, product_code, store }) => (
        <ActionButton
          type="link"
          size="small"
          icon={null}
          aria-label={`详情 ${product_code} ${normalizeStoreCode(store)}`}
          onClick={() => void records.openDetail(id)}
        >
          详情
        </ActionButton>
      ),
    },
  ];
  return all.map(column => ({ ...column, shouldCellUpdate: (run, before) => run !== before }));
}

function RunError({ text }: { text: string }) {
  return (
    <StatusTag kind="error" className="run-error" title={text}>
      {text}
    </StatusTag>
  );
}
