import { useEffect, useState } from 'react';
import { ask } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { RegionErrorBoundary } from '../kit/region-boundary.tsx';
import { createTaskBoard } from './board/index.ts';
import { TaskDetailsDrawer } from './details-drawer/index.ts';
import { HandoffCard } from './handoff-card.tsx';
import { LinksDialog } from './links-dialog.tsx';
import { TaskStatusDialog } from './manual-mark-dialog.tsx';
import { ScheduleCard, ScheduleDialog } from './schedules/index.ts';
import { TaskSkuDetailsDrawer } from './sku-drawer.tsx';
import { StartDialog } from './start-dialog.tsx';
import { TaskListCard } from './task-list-card.tsx';
import { Toolbar } from './toolbar.tsx';
import { BoardContext } from './use-board.ts';
import './tasks.css';

/** When one part fails, the others stay as they are. */
const REGIONS = {
  Handoff: HandoffCard,
  Toolbar,
  List: TaskListCard,
  Schedules: ScheduleCard,
  Start: StartDialog,
  ScheduleDialog,
  Status: TaskStatusDialog,
  Details: TaskDetailsDrawer,
  Skus: TaskSkuDetailsDrawer,
  Links: LinksDialog,
};

/** On this page, the seller checks the products of a day, starts them in their stores and follows their progress. */
export function PublishTasksPage({ navigate }: { navigate: Navigate }) {
  const [board] = useState(() => createTaskBoard({ ask, navigate }));
  useEffect(() => board.open(), [board]);

  return (
    <BoardContext value={board}>
      <div className="page">
        {Object.entries(REGIONS).map(([name, Region]) => (
          <RegionErrorBoundary key={name} region={`PublishTasks.${name}`}>
            <Region />
          </RegionErrorBoundary>
        ))}
      </div>
    </BoardContext>
  );
}
