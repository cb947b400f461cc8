/*
 * Draws the schedules as a paged table with ticks and row buttons. Page and ticks belong to the
 * parent: the table reports changes through callbacks and shows what it is given back. Which rows
 * can be ticked or cancelled depends on `scheduleCancellable`, the same rule the parent uses to
 * tick a whole page.
 */
import { Table, type TableColumnType } from 'antd';
import { normalizeStoreCode } from '../../../contract/stores.ts';
import type { ScheduleState, TaskSchedule } from '../../../contract/tasks.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { RowActions, RowButton } from '../../kit/page/index.ts';
import { StatusTag, type Tone } from '../../kit/state-colors.tsx';
import { pageWord } from '../state-words.ts';
import { useTaskBoard } from '../use-board.ts';
import { confirmScheduleDuplicate, scheduleCancellable } from './create-and-cancel.ts';

/**
 * The parent cuts the visible page out of the list with this number too, so both must use the same
 * one.
 */
export const SCHEDULES_A_PAGE = 10;

/**
 * The record type demands a tone for each state, so a newly added state doesn't compile until it
 * has one.
 */
const TONES: Record<ScheduleState, Tone> = {
  已计划: 'info',
  执行中: 'info',
  已执行: 'success',
  失败: 'error',
  已错过: 'error',
  重复待确认: 'warning',
  已取消: 'neutral',
  已停止: 'neutral',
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
    // Joined first and then normalised as one text; STORE12 becomes ST12.
    render: (_, { stores }) => normalizeStoreCode(stores.join('、')),
  },
  { title: '数量', width: 56, align: 'end', dataIndex: 'count' },
  {
    title: '状态',
    width: 100,
    render: (_, { state }) => <StatusTag kind={TONES[state]}>{pageWord(state)}</StatusTag>,
  },
  {
    title: '结果',
    width: 150,
    ellipsis: true,
    // An error takes precedence over the count, and a missing count reads as 0.
    render: (_, { error, started }) => (error ? userErrorText(error) : `${started ?? 0} 条`),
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
  // Made in the component because it needs `cancel`. Its 198, the 746 of the columns above and the
  // 36 of the ticks add up to the 980 of `scroll`, so a changed width must be carried over there.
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
        // The keys are strings because `rowKey` is the id.
        onChange: keys => select(keys as string[]),
      }}
    />
  );
}

/**
 * A plan waiting for confirmation hasn't ended, so it offers both buttons.
 */
function ScheduleActions({ schedule, cancel }: { schedule: TaskSchedule; cancel: Props['cancel'] }) {
  const board = useTaskBoard();
  return (
    <RowActions>
      {schedule.state === '重复待确认' && (
        <RowButton onClick={() => void confirmScheduleDuplicate(board, schedule)}>确认重复上架</RowButton>
      )}
      <RowButton
        disabled={!scheduleCancellable(schedule)}
        disabledReason="计划已结束"
        onClick={() => cancel(schedule.id)}
      >
        取消
      </RowButton>
    </RowActions>
  );
}
