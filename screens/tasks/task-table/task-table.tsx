/*
 * Draws the current page of products as a resizable table whose lines hold nothing but a record
 * id. Each cell looks its product up on the board by that id and follows it alone, so a change to
 * one product need not redraw the table. The table itself follows the ids of the page, the
 * selection and whether the board is idle.
 */
import type { TableColumnType } from 'antd';
import { type ComponentType, memo, useMemo } from 'react';
import { ResizableTable, type ResizableTableProps } from '../../kit/resizable-table/index.ts';
import { isIdle } from '../allowed-actions.ts';
import type { Product } from '../board/index.ts';
import { ValidationResultList } from '../precheck-results.tsx';
import { useBoard, useTaskBoard } from '../use-board.ts';
import { FirstImagesOfPage } from './first-images.tsx';
import { ProductActions } from './product-actions.tsx';
import { NumberCell, PhaseCell, ProgressCell, StoresCell, TitleCell } from './product-cells.tsx';
import './task-table.css';

interface Line {
  recordId: string;
}

const COLUMNS = [
  column('任务 / 商品编号', NumberCell),
  column('商品', TitleCell),
  column('目标店铺', StoresCell),
  column('当前阶段', PhaseCell),
  column('数据预检', ValidationResultList),
  column('各店铺进度', ProgressCell),
  { ...column('操作', ProductActions), fixed: 'end' as const },
];
/**
 * Both lists go by position in COLUMNS: 310 and 200 belong to the second column, 商品. A column that
 * is added or moved needs the same change in both.
 */
const WIDTHS = [120, 310, 140, 100, 120, 200, 180];
const MINIMUMS = [88, 200, 95, 75, 85, 115, 130];

/** The products on the current page, with their stores and their progress. */
export const TaskTable = memo(({ onResetReady }: Pick<ResizableTableProps<Line>, 'onResetReady'>) => {
  const board = useTaskBoard();
  const pageRows = useBoard(state => state.pageRows);
  const selected = useBoard(state => state.selectedRecordIds);
  const idle = useBoard(isIdle);
  // For a new list, the table measures its columns again. With a hundred rows, this takes long.
  const lines = useMemo(() => pageRows.map(recordId => ({ recordId })), [pageRows]);
  return (
    <FirstImagesOfPage>
      <ResizableTable<Line>
        storageKey="tasks.single.columnWidths"
        columns={COLUMNS}
        defaults={WIDTHS}
        minimums={MINIMUMS}
        rowKey="recordId"
        dataSource={lines}
        rowSelection={{
          selectedRowKeys: [...selected],
          // Those on the other pages.
          preserveSelectedRowKeys: true,
          // The number in the label is read when the table is drawn, without following it. A
          // product that the board does not have leaves that part blank.
          getCheckboxProps: ({ recordId }) => ({
            disabled: !idle,
            'aria-label': `选择 ${board.state().products[recordId]?.row.任务编号 ?? ''}`,
          }),
          // With the preserved keys, antd reports the whole selection, so it can replace the old
          // one.
          onChange: recordIds => board.change({ selectedRecordIds: recordIds as string[] }),
        }}
        size="small"
        sticky
        pagination={false}
        onResetReady={onResetReady}
      />
    </FirstImagesOfPage>
  );
});

function column(title: string, Cell: ComponentType<{ product: Product }>): TableColumnType<Line> {
  return {
    title,
    render: (_, { recordId }) => <ProductCell recordId={recordId} Cell={Cell} />,
    // Each cell is drawn again by itself when its product changes.
    shouldCellUpdate: () => false,
  };
}

function ProductCell({ recordId, Cell }: Line & { Cell: ComponentType<{ product: Product }> }) {
  // An id without a product leaves its cell empty.
  const product = useBoard(({ products }) => products[recordId]);
  return product && <Cell product={product} />;
}
