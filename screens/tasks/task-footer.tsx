/*
 * Renders the strip below the task list: the selection menu, a legend of the result colours and
 * the pager. The pager takes its page, size and total from the board and writes page and size back
 * in one change.
 */
import { Pagination } from 'antd';
import type { Tone } from '../kit/state-colors.tsx';
import { SelectionMenu } from './selection-menu.tsx';
import { useBoard, useTaskBoard } from './use-board.ts';

/**
 * The tone completes the name of a CSS variable, so error is painted with --result-error.
 */
const LEGEND: readonly [label: string, tone: Tone][] = [
  ['成功', 'success'],
  ['失败', 'error'],
  ['进行中', 'info'],
  ['待确认', 'warning'],
];

export function TaskFooter() {
  return (
    <div className="controls task-footer">
      <SelectionMenu />
      <ul className="task-legend" aria-label="颜色说明">
        {LEGEND.map(([label, tone]) => (
          <li key={label} style={{ color: `var(--result-${tone})` }}>
            {label}
          </li>
        ))}
      </ul>
      <Pager />
    </div>
  );
}

function Pager() {
  const board = useTaskBoard();
  const currentPage = useBoard(state => state.currentPage);
  const pageSize = useBoard(state => state.pageSize);
  // Counts all visible rows, not those of one page: 45 rows at 20 a page make 3 pages.
  const total = useBoard(state => state.visibleRows.length);
  return (
    <Pagination
      size="small"
      current={currentPage}
      pageSize={pageSize}
      total={total}
      showSizeChanger
      pageSizeOptions={[10, 20, 50, 100]}
      showTotal={count => `共 ${count} 个商品`}
      onChange={(page, size) => board.change({ currentPage: page, pageSize: size })}
    />
  );
}
