import { ColumnWidthOutlined, FontSizeOutlined } from '@ant-design/icons';
import { useState } from 'react';
import { ActionButton } from '../kit/actions/index.ts';
import { SetupRequiredAlert } from '../kit/setup-required-alert.tsx';
import { readStored, writeStored } from '../kit/storage.ts';
import { BatchSummary } from './batch-progress.tsx';
import type { BoardState } from './board/index.ts';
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
  const { navigate } = useTaskBoard();
  const content = useBoard(listContent);
  const total = useBoard(state => state.visibleRows.length);

  const toggleText = () => {
    writeStored(LARGE_TEXT, String(!largeText));
    setLargeText(!largeText);
  };
  return (
    <section
      className={`panel task-list-card task-readable ${largeText ? '' : 'task-standard'}`}
      aria-labelledby="task-list-title"
    >
      <header>
        <h2 id="task-list-title">待上架商品</h2>
        <small>共 {total} 个商品</small>
        <BatchSummary />
        <div className="task-list-controls">
          <ActionButton icon={<FontSizeOutlined />} aria-pressed={largeText} onClick={toggleText}>
            {largeText ? '大字 ✓' : '标准'}
          </ActionButton>
          <TaskSearch />
          <FilterToggle open={filtersOpen} toggle={() => setFiltersOpen(!filtersOpen)} />
          <ActionButton icon={<ColumnWidthOutlined />} onClick={() => resetColumnWidths?.()}>
            恢复列宽
          </ActionButton>
        </div>
      </header>
      {filtersOpen && <TaskFilterPanel />}
      {content === 'setup' && <SetupRequiredAlert navigate={navigate} />}
      {content === 'loading' && <p className="task-list-loading">正在读取任务…</p>}
      {content === 'empty' && <EmptyDay />}
      {content === 'hidden' && <NothingFound />}
      {content === 'products' && <TaskTable onResetReady={keepReset} />}
      <TaskFooter />
    </section>
  );
}

function listContent({ setupRequired, taskRows, visibleRows }: BoardState) {
  if (setupRequired) return 'setup';
  if (taskRows === null) return 'loading';
  if (taskRows.length === 0) return 'empty';
  return visibleRows.length === 0 ? 'hidden' : 'products';
}
