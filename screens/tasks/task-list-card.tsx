/*
 * Frames the day's product list: a header with the count, the search, the filter toggle and the
 * display menu, and below it the setup alert, the state of the reads, or the table with its
 * footer. Rows, failures and the setup flag come from the board. The card itself keeps the text
 * size, whether the filter panel is open, and the function that resets the column widths, which
 * the table hands up.
 */
import { EllipsisOutlined } from '@ant-design/icons';
import type { MenuProps } from 'antd';
import { useState } from 'react';
import { MenuButton } from '../kit/actions/index.ts';
import { Card, ReadContent, SampleTag } from '../kit/page/index.ts';
import { SetupRequiredAlert } from '../kit/setup-required-alert.tsx';
import { readStored, writeStored } from '../kit/storage.ts';
import { BatchSummary } from './batch-progress.tsx';
import { EmptyDay, NothingFound } from './empty-list.tsx';
import { FilterToggle, TaskFilterPanel, TaskSearch } from './task-filters.tsx';
import { TaskFooter } from './task-footer.tsx';
import { TaskTable } from './task-table/index.ts';
import { useBoard, useTaskBoard } from './use-board.ts';

const LARGE_TEXT = 'tasks.large-text';

/** The products of the day. */
export function TaskListCard() {
  // Anything but a stored 'false' means large text, so it is large when nothing has been stored
  // yet.
  const [largeText, setLargeText] = useState(() => readStored(LARGE_TEXT) !== 'false');
  const [filtersOpen, setFiltersOpen] = useState(false);
  // React calls a function that is given to a state setter. So keepReset(() => reset) stores
  // reset, whereas keepReset(reset) would run it and store its result.
  const [resetColumnWidths, keepReset] = useState<() => void>();
  const { navigate, retryReads } = useTaskBoard();
  // Without the executions, a task that is running would look as if nobody had started it.
  const taskCount = useBoard(state => (state.liveStatusRead ? state.taskRows?.length : undefined));
  // The count needs both reads, so the failure of either one matters. When both failed, that of
  // the tasks is passed on.
  const failure = useBoard(state => state.taskReadFailure || state.liveReadFailure);
  const setupRequired = useBoard(state => state.setupRequired);
  // Differs from taskCount: 12 tasks read with a total of 0 shows NothingFound, while 0 tasks read
  // shows EmptyDay.
  const total = useBoard(state => state.visibleRows.length);
  const hasHandoffCard = useBoard(state => state.shownHandoff !== null);

  const showLargeText = (large: boolean) => {
    writeStored(LARGE_TEXT, String(large));
    setLargeText(large);
  };
  const looks: MenuProps = {
    selectable: true,
    selectedKeys: [largeText ? 'large' : 'standard'],
    items: [
      { key: 'large', label: largeText ? '大字 ✓' : '大字' },
      { key: 'standard', label: '标准' },
      { type: 'divider' },
      { key: 'widths', label: '恢复默认列宽' },
    ],
    // All entries share this handler, so any key other than widths is taken as a text size. The
    // selected key is derived from largeText, so choosing widths doesn't move the selection. The
    // optional call covers the time before the table has handed up its function.
    onClick: ({ key }) => (key === 'widths' ? resetColumnWidths?.() : showLargeText(key === 'large')),
  };
  return (
    <Card
      className={`task-list-card task-readable ${largeText ? '' : 'task-standard'}`}
      title="待上架商品"
      note={
        <>
          共 {taskCount === undefined ? '—' : total} 个商品
          {/* The card says it itself. */}
          {!hasHandoffCard && <SampleTag />}
          <BatchSummary />
        </>
      }
      actions={
        <>
          <TaskSearch />
          <FilterToggle open={filtersOpen} toggle={() => setFiltersOpen(!filtersOpen)} />
          <MenuButton icon={<EllipsisOutlined />} aria-label="列表显示方式" menu={looks} />
        </>
      }
    >
      {filtersOpen && <TaskFilterPanel />}
      {setupRequired ? (
        <>
          <SetupRequiredAlert navigate={navigate} />
          {total > 0 && <TaskFooter />}
        </>
      ) : (
        <ReadContent name="任务" content={taskCount} failure={failure} read={retryReads}>
          {taskCount => (
            <>
              {taskCount === 0 && <EmptyDay />}
              {taskCount > 0 && total === 0 && <NothingFound />}
              {total > 0 && (
                <>
                  <TaskTable onResetReady={keepReset} />
                  <TaskFooter />
                </>
              )}
            </>
          )}
        </ReadContent>
      )}
    </Card>
  );
}
