import { Empty, Table, type TableColumnType } from 'antd';
import type { RunRecord } from '../../contract/runs.ts';
import { normalizeStoreCode } from '../../contract/stores.ts';
import { ActionButton } from '../kit/actions/index.ts';
import { redactSecrets } from '../kit/error-text.ts';
import { StatusTag } from '../kit/tones.tsx';
import type { RunRecords, RunRecordsState } from './run-records.ts';
import { RunTime } from './run-time.tsx';

export function RunTable({ records, state }: { records: RunRecords; state: RunRecordsState }) {
  const { rows, appliedFilter, busy } = state;
  return (
    <Table<RunRecord>
      className="run-table"
      size="small"
      rowKey="id"
      tableLayout="fixed"
      sticky
      pagination={false}
      loading={{ spinning: busy, delay: 200 }}
      dataSource={rows ?? []}
      columns={columns(records)}
      locale={{ emptyText: rows ? <NoRuns filtered={Object.values(appliedFilter).some(Boolean)} /> : ' ' }}
    />
  );
}

function NoRuns({ filtered }: { filtered: boolean }) {
  return (
    <Empty
      image={Empty.PRESENTED_IMAGE_SIMPLE}
      description={filtered ? '没有符合筛选条件的记录' : '还没有运行记录，商品开始上架后会出现在这里'}
    />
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
