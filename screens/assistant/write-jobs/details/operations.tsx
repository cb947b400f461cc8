/*
 * Lists the operations of a job as a table, eight a page, with the old and the new content side by
 * side. Records go through JsonValue, while errors and results are turned into text for the seller
 * before they are shown.
 */
import { Alert, Table, type TableProps } from 'antd';
import type { JobOperation } from '../../../../contract/assistant.ts';
import { redactSecrets, userErrorText } from '../../../kit/error-text.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';
import { JsonValue } from './json-value.tsx';

const COLUMNS: TableProps<JobOperation>['columns'] = [
  { title: '动作', width: 110, dataIndex: 'action' },
  { title: '目标表', width: 232, render: (_, { payload }) => payload.table },
  {
    title: '原内容',
    minWidth: 110,
    // An operation without old content gets a sentence instead of an empty cell.
    render: (_, { before }) => (before ? <JsonValue value={before} /> : '新增/已存在则核对跳过'),
  },
  {
    title: '拟写内容',
    minWidth: 110,
    // Takes the first of fields and content that isn't null or undefined, else the whole payload.
    // An empty fields record still counts and is shown as such.
    render: (_, { payload }) => <JsonValue value={payload.fields ?? payload.content ?? payload} />,
  },
  {
    title: '修改依据',
    minWidth: 160,
    render: (_, { reason, dimension_notices = [] }) => (
      <>
        {reason}
        {dimension_notices.length > 0 && <Alert type="warning" title={dimension_notices.join('；')} />}
      </>
    ),
  },
  {
    title: '结果',
    width: 130,
    // The result is shown as it came except for what redactSecrets removes; the error goes through
    // userErrorText instead.
    render: (_, { state, error, result }) => (
      <>
        <StatusTag status={state} />
        {error && <p>{userErrorText(error)}</p>}
        {result && <p>{redactSecrets(result)}</p>}
      </>
    ),
  },
];

/** Each value that is written, beside the old one. */
export function Operations({ rows }: { rows: JobOperation[] }) {
  // The key is the position in rows, found by reference, so two operations with equal content
  // still get different keys. On the second page the keys go on from 8, since the search runs over
  // the full list.
  return (
    <Table
      size="small"
      rowKey={operation => rows.indexOf(operation)}
      pagination={{ pageSize: 8, hideOnSinglePage: true, showSizeChanger: false }}
      columns={COLUMNS}
      dataSource={rows}
    />
  );
}
