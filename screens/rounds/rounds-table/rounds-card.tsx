/*
 * Draws the card with the day's rounds, from the heading down to the bar that starts them.
 * RoundsCard opens the table object, then shows the list, the empty state or the reading failure
 * according to the count of rounds. The list itself deals in plan ids only: the table library gets
 * lines with an id, and RoundCell fetches the round for each cell. That way a change within a
 * round needs no new lines and no new columns.
 */
import { EllipsisOutlined, ReloadOutlined } from '@ant-design/icons';
import { useEffect, useMemo, useState } from 'react';
import { ActionButton, MenuButton } from '../../kit/actions/index.ts';
import { FirstImages } from '../../kit/first-images.tsx';
import { Card, EmptyState, ReadContent, SampleTag } from '../../kit/page/index.ts';
import { ResizableTable } from '../../kit/resizable-table/index.ts';
import { CleanupNotice } from './cleanup-notice.tsx';
import type { MultiLinkTaskTableProps } from './index.tsx';
import { LinksPart } from './links-part.tsx';
import { ActionsCell, LinksCell, ProductCell, RoundCell, StateCell } from './round-cells.tsx';
import { SettleDialog } from './settle-dialog.tsx';
import { StartBar } from './start-bar.tsx';
import { useRoundsTable, useTableState } from './use-table.ts';

interface Line {
  planId: string;
}

/**
 * Made once, outside the components, so that the columns stay the same objects at each drawing.
 * Their order also decides which entry of the two width lists belongs to which column.
 */
const COLUMNS = [
  column('商品', ProductCell),
  column('状态', StateCell),
  column('链接', LinksCell),
  column('操作', ActionsCell),
];
/**
 * Matched with COLUMNS by position: the product column starts at 460 and has 220 as its minimum. A
 * column that is added or moved needs the same change in both lists.
 */
const WIDTHS = [460, 460, 130, 150];
const MINIMUMS = [220, 190, 110, 130];

export function RoundsCard(page: MultiLinkTaskTableProps) {
  const table = useRoundsTable();
  // The arrow passes on what open returns, so a function from it becomes the effect's cleanup, run
  // when the card goes away or the table object changes.
  useEffect(() => table.open(), [table]);
  // React calls a function given to a state setter and stores its result. Hence keepReset must be
  // given a function that returns the reset, as RoundsProps demands; the reset itself would be run
  // at once instead of kept. Until one has arrived, the menu entry is disabled.
  const [resetColumnWidths, keepReset] = useState<() => void>();
  // Undefined means not read yet and 0 means a day without rounds. Only the latter leads to the
  // empty state.
  const count = useTableState(({ rounds, order }) => (rounds ? order.length : undefined));
  const failure = useTableState(({ readFailure }) => readFailure);
  return (
    <Card
      className="task-list-card rounds-card"
      title="多链接商品"
      note={
        <>
          {`发布日期 ${page.taskDate}${count ? ` · ${count} 轮链接` : ''}`} {Boolean(count) && <SampleTag />}
          {page.otherDays}
        </>
      }
      actions={
        <>
          <ActionButton icon={<ReloadOutlined />} onClick={table.refresh}>
            刷新
          </ActionButton>
          <MenuButton
            icon={<EllipsisOutlined />}
            aria-label="列表显示方式"
            menu={{
              items: [{ key: 'widths', label: '恢复默认列宽', disabled: !resetColumnWidths }],
              onClick: () => resetColumnWidths?.(),
            }}
          />
        </>
      }
    >
      <CleanupNotice />
      <ReadContent name="多链接商品" content={count} failure={failure} read={table.read}>
        {count =>
          count > 0 ? (
            <Rounds taskDate={page.taskDate} keepReset={keepReset} />
          ) : (
            <EmptyState
              title="这一天还没有多链接商品"
              text="在“单链接任务”里，点商品右边的“…”，选“生成多个链接”。"
              actions={
                <ActionButton uiRole="functional" icon={null} onClick={page.showProducts}>
                  去单链接任务
                </ActionButton>
              }
            />
          )
        }
      </ReadContent>
      {Boolean(count) && <StartBar {...page} />}
      <SettleDialog />
    </Card>
  );
}

interface RoundsProps {
  taskDate: string;
  keepReset(answerReset: () => () => void): void;
}

function Rounds({ taskDate, keepReset }: RoundsProps) {
  const table = useRoundsTable();
  const order = useTableState(state => state.order);
  const unfolded = useTableState(state => state.unfolded);
  const lines = useMemo(() => order.map(planId => ({ planId })), [order]);
  // Reads the rounds without subscribing to them, so the list is built anew when the order changes
  // and not at each change within a round. Ids whose round is gone drop out through the empty
  // array.
  const rows = useMemo(() => order.flatMap(id => table.state().rounds?.[id] ?? []), [order, table]);
  return (
    <FirstImages rows={rows} scopeKey={`${taskDate}:multi`}>
      <ResizableTable<Line>
        storageKey="tasks.multi.columnWidths"
        columns={COLUMNS}
        defaults={WIDTHS}
        minimums={MINIMUMS}
        rowKey="planId"
        dataSource={lines}
        expandable={{
          showExpandColumn: false,
          expandedRowKeys: unfolded,
          expandedRowRender: ({ planId }) => <RoundCell planId={planId} Cell={LinksPart} />,
        }}
        size="small"
        sticky
        pagination={false}
        onResetReady={keepReset}
      />
    </FirstImages>
  );
}

function column(title: string, Cell: Parameters<typeof RoundCell>[0]['Cell']) {
  return {
    title,
    render: (_: unknown, { planId }: Line) => <RoundCell planId={planId} Cell={Cell} />,
    // Each cell is drawn again by itself when its round changes.
    shouldCellUpdate: () => false,
  };
}
