/*
 * Puts the page together around one board, which it creates, opens while the page is mounted and
 * hands down by context. Each of the two tabs mounts its regions when it is first shown, while the
 * dialogs lie outside both. The parts read the board through selectors and write to it with
 * `board.change`, so both tabs work with the same day and the same chosen stores.
 */
import { Tabs } from 'antd';
import { Activity, type ComponentType, useEffect, useMemo, useState } from 'react';
import { flushSync } from 'react-dom';
import { ask } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { RegionErrorBoundary } from '../kit/region-boundary.tsx';
import { MultiLinkTaskTable } from '../rounds/index.ts';
import { createTaskBoard, type TaskTab } from './board/index.ts';
import { LOGGED_IN_SINCE } from './board/missing-logins.ts';
import { TaskDetailsDrawer } from './details-drawer/index.ts';
import { EarlierDays } from './earlier-days.tsx';
import { HandoffCard } from './handoff-card.tsx';
import { LinksDialog } from './links-dialog.tsx';
import { LoginLink } from './login-link.tsx';
import { TaskStatusDialog } from './manual-mark-dialog.tsx';
import { ScheduleCard, ScheduleDialog } from './schedules/index.ts';
import { TaskSkuDetailsDrawer } from './sku-drawer.tsx';
import { StartDialog } from './start-dialog.tsx';
import { TaskListCard } from './task-list-card.tsx';
import { Toolbar } from './toolbar.tsx';
import { BoardContext, useBoard, useTaskBoard } from './use-board.ts';
import './tasks.css';

/**
 * The order here is the order on the page. The keys also name the regions in their error
 * boundaries, such as `PublishTasks.Handoff`.
 */
const SINGLE_LINK_REGIONS = {
  Handoff: HandoffCard,
  Toolbar,
  List: TaskListCard,
  Schedules: ScheduleCard,
};

/** They belong to no tab: one that leads to the other tab closes above it. */
const DIALOGS = {
  Start: StartDialog,
  ScheduleDialog,
  Status: TaskStatusDialog,
  Details: TaskDetailsDrawer,
  Skus: TaskSkuDetailsDrawer,
  Links: LinksDialog,
};

/** On this page, the seller checks the products of a day, starts them in their stores and follows their progress. */
export function PublishTasksPage({ navigate }: { navigate: Navigate }) {
  // The initializer runs for the first render alone, so the board lasts as long as the page and
  // keeps the `navigate` it got then.
  const [board] = useState(() => createTaskBoard({ ask, navigate }));
  // `open` returns the function that closes the board, and React calls it when the page goes away.
  useEffect(() => board.open(), [board]);

  return (
    <BoardContext value={board}>
      <div className="page">
        <TaskTabs />
        <TabContent tab="single" regions={SINGLE_LINK_REGIONS} />
        <TabContent tab="multi" regions={{ Rounds }} />
        <Regions regions={DIALOGS} />
      </div>
    </BoardContext>
  );
}

const TABS: { key: TaskTab; label: string }[] = [
  { key: 'single', label: '单链接任务' },
  { key: 'multi', label: '多链接任务' },
];

function TaskTabs() {
  const board = useTaskBoard();
  const tab = useBoard(state => state.tab);
  return (
    <Tabs
      className="task-tabs"
      items={TABS}
      activeKey={tab}
      onChange={tab => board.change({ tab: tab as TaskTab })}
    />
  );
}

interface RegionsProps {
  regions: Record<string, ComponentType>;
}

/** When one part fails, the others stay as they are. */
function Regions({ regions }: RegionsProps) {
  return Object.entries(regions).map(([name, Region]) => (
    <RegionErrorBoundary key={name} region={`PublishTasks.${name}`}>
      <Region />
    </RegionErrorBoundary>
  ));
}

/** What was opened once stays as the seller has left it, but rests while they look at the other tab. */
function TabContent({ tab, regions }: RegionsProps & { tab: TaskTab }) {
  // A hidden `Activity` keeps the state and the DOM of its children but cleans up their effects
  // until it is visible again.
  const isShown = useBoard(state => state.tab === tab);
  const [wasShown, setWasShown] = useState(isShown);
  // React repeats the render at once after this, and the condition keeps it from going round
  // again.
  if (isShown && !wasShown) setWasShown(true);
  // A tab that was never opened mounts nothing, so its regions cost nothing until then.
  if (!isShown && !wasShown) return null;
  return (
    <Activity mode={isShown ? 'visible' : 'hidden'}>
      <Regions regions={regions} />
    </Activity>
  );
}

function Rounds() {
  const board = useTaskBoard();
  const taskDate = useBoard(state => state.taskDate);
  const chosenStores = useBoard(state => state.chosenStoreIds);
  // A request for one showing: it is cleared as soon as the table reports the round as shown.
  const roundToPublish = useBoard(state => state.roundToPublish);
  const missing = useBoard(state => state.tasksWithoutLogin);
  const renewed = useBoard(state => state.tasksWithNewLogin);
  // The object stays the same until one of the two lists changes. For `renewed` with the key
  // r1:s1, `since` maps that key to LOGGED_IN_SINCE.
  const logins = useMemo(() => {
    const since = Object.fromEntries(renewed.map(key => [key, LOGGED_IN_SINCE]));
    return { missing, wayOut: <LoginLink />, since };
  }, [missing, renewed]);
  /** The button that leads there is out of sight then, so the seller goes on at the tab. */
  const showProducts = () => {
    // The new tab must be in the DOM before the next line looks for the selected one. Without
    // `flushSync`, that line would still find the old tab.
    flushSync(() => board.change({ tab: 'single' }));
    document.querySelector<HTMLElement>('.task-tabs [aria-selected=true]')?.focus();
  };
  return (
    <MultiLinkTaskTable
      taskDate={taskDate}
      otherDays={<EarlierDays listNamesThem={false} />}
      logins={logins}
      chosenStores={chosenStores}
      onStoresChange={chosenStoreIds => board.change({ chosenStoreIds })}
      showProducts={showProducts}
      roundToPublish={roundToPublish}
      onRoundShown={() => board.change({ roundToPublish: '' })}
    />
  );
}
