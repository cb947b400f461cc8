import { ColumnWidthOutlined, FontSizeOutlined } from '@ant-design/icons';
import { useState } from 'react';
import { ActionButton } from '../kit/actions/index.ts';
import { Card, ReadContent } from '../kit/page/index.ts';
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
  const [largeText, setLargeText] = useState(() => readStored(LARGE_TEXT) !== 'false');
  const [filtersOpen, setFiltersOpen] = useState(false);
  const [resetColumnWidths, keepReset] = useState<() => void>();
  const { navigate, reloadTasks } = useTaskBoard();
  const taskCount = useBoard(state => state.taskRows?.length);
  const failure = useBoard(state => state.taskReadFailure);
  const setupRequired = useBoard(state => state.setupRequired);
  const total = useBoard(state => state.visibleRows.length);

  const toggleText = () => {
    writeStored(LARGE_TEXT, String(!largeText));
    setLargeText(!largeText);
  };
  return (
    <Card
      className={`task-list-card task-readable ${largeText ? '' : 'task-standard'}`}
      title="待上架商品"
      note={
        <>
          共 {taskCount === undefined ? '—' : total} 个商品
          <BatchSummary />
        </>
      }
      actions={
        <>
          <ActionButton icon={<FontSizeOutlined />} aria-pressed={largeText} onClick={toggleText}>
            {largeText ? '大字 ✓' : '标准'}
          </ActionButton>
          <TaskSearch />
          <FilterToggle open={filtersOpen} toggle={() => setFiltersOpen(!filtersOpen)} />
          <ActionButton icon={<ColumnWidthOutlined />} onClick={() => resetColumnWidths?.()}>
            恢复列宽
          </ActionButton>
        </>
      }
    >
      {filtersOpen && <TaskFilterPanel />}
      {setupRequired ? (
        <>
          <SetupRequiredAlert navigate={navigate} />
          <TaskFooter />
        </>
      ) : (
        <ReadContent
          name="任务"
          content={taskCount}
          failure={failure}
          read={() => reloadTasks().catch(() => {})}
        >
          {taskCount => (
            <>
              {taskCount === 0 && <EmptyDay />}
              {taskCount > 0 && total === 0 && <NothingFound />}
              {total > 0 && <TaskTable onResetReady={keepReset} />}
              <TaskFooter />
            </>
          )}
        </ReadContent>
      )}
    </Card>
  );
}
