/*
 * Turns one TemplateStatus into a report. Blocking fields and possible upgrades are merged into
 * one table, with a summary above it while the tables aren't current. The last upgrade follows
 * with its own table of changes. Both tables go through Rows, which leaves out an empty one.
 */
import { Alert, Table, type TableProps } from 'antd';
import type { TemplateItem, TemplateRun, TemplateStatus } from '../../../contract/settings.ts';
import { redactSecrets } from '../../kit/error-text.ts';
import { ToneTag } from '../../kit/tone-tag.tsx';

interface ItemRow extends TemplateItem {
  /**
   * Says which of the two lists the item comes from. It is also part of the row key, so a field
   * that is in both lists still has two different keys.
   */
  state: string;
}

const ITEM_COLUMNS: TableProps<ItemRow>['columns'] = [
  { title: '数据表', dataIndex: 'table', width: '22%' },
  { title: '字段', dataIndex: 'field', width: '22%' },
  { title: '状态', dataIndex: 'state', width: 104, render: state => <ToneTag>{state}</ToneTag> },
  { title: '说明', dataIndex: 'explanation' },
];

const APPLIED_COLUMNS: TableProps<TemplateRun['applied'][number]>['columns'] = [
  { title: '数据表', dataIndex: 'table', width: '40%' },
  { title: '字段', dataIndex: 'field', width: '40%' },
  { title: '结果', dataIndex: 'status', render: result => <ToneTag color="green">{result}</ToneTag> },
];

/** What was found in the seller's Feishu tables, and what the last upgrade changed in them. */
export function TemplateReport({ status }: { status: TemplateStatus }) {
  // A list that is undefined counts as empty. The backup path gets its own line only when it
  // differs from that of the last run, which LastRun already shows.
  const { compatible, current, blocking = [], actions = [], note, backup_path, last_run } = status;
  // Work for the seller comes first. With 2 blocking items and 3 actions there are 5 rows, and the
  // title counts 2 and 3.
  const rows = [
    ...blocking.map(item => ({ ...item, state: '需处理' })),
    ...actions.map(item => ({ ...item, state: '可自动升级' })),
  ];
  return (
    <>
      {!current && (
        <Alert
          className="alert-line"
          type={compatible ? 'success' : 'warning'}
          showIcon
          title={`${blocking.length} 项需要手动处理，${actions.length} 项可以自动升级`}
          description={note && redactSecrets(note)}
        />
      )}
      <Rows
        rows={rows}
        rowKey={({ table, field, state }) => `${table}:${field}:${state}`}
        columns={ITEM_COLUMNS}
      />
      {last_run && <LastRun run={last_run} />}
      {backup_path && backup_path !== last_run?.backup_path && (
        <p className="hint template-path">结构备份：{backup_path}</p>
      )}
    </>
  );
}

function LastRun({ run }: { run: TemplateRun }) {
  const applied = run.applied ?? [];
  // Only this exact result counts as success. With any other, the alert is a warning, the details
  // start open, and a missing error text is replaced by a sentence that says so.
  const succeeded = run.result === '成功';
  return (
    <>
      <Alert
        type={succeeded ? 'success' : 'warning'}
        showIcon
        title={`上次升级：${run.status}，处理了 ${applied.length} 项`}
        description={redactSecrets(run.error || (succeeded ? '' : '没有错误信息'))}
      />
      {/* The report stays until the next upgrade. Without a fault, it leaves the page to the other settings. */}
      <details className="template-run" open={!succeeded}>
        <summary>查看改动和备份</summary>
        <Rows rows={applied} rowKey={({ table, field }) => `${table}:${field}`} columns={APPLIED_COLUMNS} />
        <p className="hint template-path">备份与执行记录：{run.backup_path}</p>
      </details>
    </>
  );
}

interface RowsProps<Row> extends Pick<TableProps<Row>, 'columns' | 'rowKey'> {
  rows: Row[];
}

/**
 * Callers needn't check for an empty list: it draws nothing, not even a table header. Without
 * pagination, all rows are visible at once.
 */
function Rows<Row extends object>({ rows, ...table }: RowsProps<Row>) {
  if (rows.length === 0) return null;
  return (
    <Table<Row> {...table} dataSource={rows} size="small" pagination={false} className="template-rows" />
  );
}
