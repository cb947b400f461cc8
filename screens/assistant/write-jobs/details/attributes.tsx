/*
 * Lays out attribute rows as a small table of eight rows a page, with the paging hidden while one
 * page is enough.
 */
import { Table, type TableProps } from 'antd';
import type { JobAttribute } from '../../../../contract/assistant.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';

/**
 * An empty old value or an empty list of options shows as a dash, while two options such as 红 and
 * 蓝 read 红、蓝.
 */
const COLUMNS: TableProps<JobAttribute>['columns'] = [
  { title: '属性', width: 130, dataIndex: 'name' },
  { title: '必填', width: 80, render: (_, { required }) => (required ? '* 必填' : '选填') },
  { title: '原值', width: 160, render: (_, { before }) => before || '—' },
  { title: '新值', width: 160, dataIndex: 'value' },
  { title: '候选', render: (_, { options }) => options.join('、') || '—' },
  { title: '状态', width: 100, render: (_, { state }) => <StatusTag status={state} /> },
];

/** The attributes of a product on the marketplace. */
export function Attributes({ rows }: { rows: JobAttribute[] }) {
  // The name is the row key, so it has to be unique within rows.
  return (
    <Table
      size="small"
      rowKey="name"
      pagination={{ pageSize: 8, hideOnSinglePage: true, showSizeChanger: false }}
      columns={COLUMNS}
      dataSource={rows}
    />
  );
}
