import { CloseOutlined, CopyOutlined } from '@ant-design/icons';
import { Table, type TableColumnType } from 'antd';
import { normalizeStoreCode } from '../../../contract/stores.ts';
import type { ScheduleState, TaskSchedule } from '../../../contract/tasks.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { redactSecrets } from '../../kit/error-text.ts';
import { ToneTag } from '../../kit/tone-tag.tsx';
import { useTaskBoard } from '../use-board.ts';
import { confirmScheduleDuplicate, scheduleCancellable } from './schedules.ts';

export const SCHEDULES_A_PAGE = 10;

/** The colour of any other state depends on its words. */
const STATE_COLORS: Partial<Record<ScheduleState, string>> = {
  已执行: 'green',
  失败: 'red',
  已错过: 'red',
  已取消: 'purple',
};

const COLUMNS: TableColumnType<TaskSchedule>[] = [
  { title: '计划时间', width: 130, render: (_, { run_at }) => run_at.replace('T', ' ') },
  {
    title: '商品编码',
    width: 160,
    ellipsis: true,
    render: (_, { product_codes }) => normalizeStoreCode(product_codes.join('、')),
  },
  {
    title: '店铺',
    width: 150,
    ellipsis: true,
    render: (_, { stores }) => normalizeStoreCode(stores.join('、')),
  },
  { title: '数量', width: 56, dataIndex: 'count' },
  {
    title: '状态',
    width: 100,
    render: (_, { state }) => <ToneTag color={STATE_COLORS[state]}>{state}</ToneTag>,
  },
  {
    title: '结果',
    width: 150,
    ellipsis: true,
    render: (_, { error, started }) => (error ? redactSecrets(error) : `${started ?? 0} 条`),
  },
];

interface Props {
  schedules: readonly TaskSchedule[];
  page: number;
  turnTo(page: number): void;
  selectedIds: readonly string[];
  select(ids: string[]): void;
  /** The button stays busy until this has ended. */
  cancel(id: string): Promise<void>;
}

export function ScheduleTable({ schedules, page, turnTo, selectedIds, select, cancel }: Props) {
  const actions: TableColumnType<TaskSchedule> = {
    title: '操作',
    width: 198,
    render: (_, schedule) => <ScheduleActions schedule={schedule} cancel={cancel} />,
  };
  return (
    <Table<TaskSchedule>
      size="small"
      rowKey="id"
      tableLayout="fixed"
      scroll={{ x: 980 }}
      columns={[...COLUMNS, actions]}
      dataSource={schedules}
      pagination={{
        current: page,
        pageSize: SCHEDULES_A_PAGE,
        showSizeChanger: false,
        hideOnSinglePage: true,
        onChange: turnTo,
      }}
      rowSelection={{
        columnWidth: 36,
        hideSelectAll: true,
        selectedRowKeys: [...selectedIds],
        getCheckboxProps: schedule => ({ disabled: !scheduleCancellable(schedule) }),
        onChange: keys => select(keys as string[]),
      }}
    />
  );
}

function ScheduleActions({ schedule, cancel }: { schedule: TaskSchedule; cancel: Props['cancel'] }) {
  const board = useTaskBoard();
  return (
    <span className="schedule-actions">
      {schedule.state === '重复待确认' && (
        <ActionButton
          size="small"
          icon={<CopyOutlined />}
          onClick={() => void confirmScheduleDuplicate(board, schedule)}
        >
          确认重复上架
        </ActionButton>
      )}
      <ActionButton
        type="text"
        size="small"
        uiRole="delete"
        icon={<CloseOutlined />}
        disabled={!scheduleCancellable(schedule)}
        disabledReason="计划已结束"
        onClick={() => cancel(schedule.id)}
      >
        取消
      </ActionButton>
    </span>
  );
}
