/*
 * Draws the runs as a fixed-layout antd table, with a button for further rows beneath it while
 * there are more. It holds no state of its own: rows and flags come in as props, and clicks go
 * back to the records object through loadMore and openDetail. The columns are memoized, and apart
 * from the store column their cells are drawn again only when the row object is replaced, so
 * frequent reading of the list need not redraw unchanged rows.
 */
import { Table, type TableColumnType } from 'antd';
import { useMemo } from 'react';
import type { RunRecord } from '../../contract/runs.ts';
import { ActionButton } from '../kit/actions/index.ts';
import { userErrorText } from '../kit/error-text.ts';
import { ListTime } from '../kit/list-time.tsx';
import { RowActions, RowButton } from '../kit/page/index.ts';
import { StatusTag } from '../kit/state-colors.tsx';
import type { RunRecords, RunRecordsState } from './run-records.ts';

interface Props extends Pick<RunRecordsState, 'reading' | 'hasMore'> {
  rows: readonly RunRecord[];
  records: RunRecords;
  storeLabel(code: string): string;
}

/** Below this width, the table scrolls sideways. */
const NARROWEST = 860;

export function RunTable({ rows, hasMore, reading, records, storeLabel }: Props) {
  // New column objects are needed only when the store names arrive or the records object is
  // exchanged. A plain re-render, such as a change of reading, keeps the same array.
  const columns = useMemo(() => runColumns(records, storeLabel), [records, storeLabel]);
  return (
    <>
      <Table<RunRecord>
        size="small"
        rowKey="id"
        tableLayout="fixed"
        sticky
        pagination={false}
        scroll={{ x: NARROWEST }}
        loading={{ spinning: reading, delay: 200 }}
        dataSource={rows}
        columns={columns}
      />
      {hasMore && (
        <div className="run-more">
          <ActionButton icon={null} loading={reading} onClick={() => void records.loadMore()}>
            加载更多
          </ActionButton>
        </div>
      )}
    </>
  );
}

/** The code stays readable beside a long title, and the title beside a long code. */
function RunProduct({ code, title }: { code: string; title: string }) {
  return (
    <div className="run-product" title={`${code} ${title}`}>
      <span>{code}</span>
      <span>{title}</span>
    </div>
  );
}

function runColumns(records: RunRecords, storeLabel: Props['storeLabel']): TableColumnType<RunRecord>[] {
  // Rows are compared by identity, not by content. A record must therefore be replaced by a new
  // object to show a new value; one mutated in place would leave its cells as they were.
  const changed = (run: RunRecord, before: RunRecord) => run !== before;
  return [
    {
      title: '更新时间',
      width: 116,
      shouldCellUpdate: changed,
      render: (_, { updated_at }) => <ListTime time={updated_at} />,
    },
    // The names of the stores may come later than the records.
    { title: '店铺', width: 188, ellipsis: true, render: (_, { store }) => storeLabel(store) },
    {
      title: '商品编码',
      width: '22%',
      ellipsis: true,
      shouldCellUpdate: changed,
      // An absent or empty title leaves the bare code in the cell. With a title, both parts are
      // drawn and the tooltip joins them, as in "WJ-4025 彩色便利贴".
      render: (_, { product_code: code, product_title: title }) =>
        title ? <RunProduct code={code} title={title} /> : code,
    },
    {
      title: '状态',
      width: 92,
      ellipsis: true,
      shouldCellUpdate: changed,
      render: (_, { status }) => <StatusTag className="run-status" status={status} />,
    },
    { title: '阶段', dataIndex: 'stage', width: 88, ellipsis: true, shouldCellUpdate: changed },
    {
      title: '错误',
      ellipsis: true,
      shouldCellUpdate: changed,
      // The stored error goes through userErrorText first, because it may carry a secret: the page
      // test expects "token=abcdef" to appear as "token=[已隐藏]".
      render: (_, { error }) => userErrorText(error),
    },
    {
      title: '操作',
      width: 60,
      shouldCellUpdate: changed,
      render: (_, run) => (
        <RowActions>
          <RowButton
            aria-label={`详情 ${run.product_code} ${storeLabel(run.store)}`}
            onClick={() => void records.openDetail(run)}
          >
            详情
          </RowButton>
        </RowActions>
      ),
    },
  ];
}
