/*
 * Shows the controls for stores, day and actions, and ties each of them to the board. Selectors
 * decide from the board's state what is possible, and the buttons only reflect the outcome, with a
 * reason when they are disabled. The actions themselves live on the board or in functions that
 * receive it.
 */
import {
  CalendarOutlined,
  ClockCircleOutlined,
  PlayCircleOutlined,
  SafetyCertificateOutlined,
  ShopOutlined,
  StopOutlined,
  SyncOutlined,
} from '@ant-design/icons';
import { ActionButton } from '../kit/actions/index.ts';
import { DateField } from '../kit/date-field.tsx';
import { allowed } from './allowed-actions.ts';
import { validateSelection } from './precheck-selection.ts';
import { openScheduleDialog } from './schedules/index.ts';
import { stopTasks } from './stop-tasks.ts';
import { TargetStores } from './target-stores.tsx';
import { useBoard, useTaskBoard } from './use-board.ts';

/** The stores and the day for the selected products, and the actions for them. */
export function Toolbar() {
  // `changeTaskDate` is handed to the date field apart from its board, so it must work without
  // `this`.
  const board = useTaskBoard();
  const taskDate = useBoard(state => state.taskDate);
  // While the list is busy, the day can't be changed, and both 同步任务 and 启动 show that they are
  // loading.
  const taskListBusy = useBoard(state => state.taskListBusy);
  // A running check disables its own button, so it also supplies the reason there, ahead of the
  // general one.
  const prechecking = useBoard(state => state.prechecking);
  // Stopping depends on live executions alone. It needs no selection and stays possible while a
  // start is in flight.
  const anyExecutionLive = useBoard(state => state.anyExecutionLive);
  // One reason serves the check, the schedule and the start.
  const startBlockedReason = useBoard(state => state.startBlockedReason);
  const mayPrecheck = useBoard(allowed.precheck);
  const maySchedule = useBoard(allowed.schedule);
  // Kept apart from the schedule, because the two differ: for a later day, a schedule is possible
  // but a start is not.
  const mayStart = useBoard(allowed.start);
  return (
    <section className="panel page-bar controls task-toolbar" aria-label="上架操作">
      <label htmlFor="task-stores">
        <ShopOutlined aria-hidden /> 目标店铺
      </label>
      <TargetStores />
      <label htmlFor="task-date">
        <CalendarOutlined aria-hidden /> 发布日期
      </label>
      <DateField
        id="task-date"
        label="发布日期"
        disabled={taskListBusy}
        value={taskDate}
        change={board.changeTaskDate}
      />
      <ActionButton icon={<SyncOutlined />} loading={taskListBusy} onClick={() => void board.syncTaskList()}>
        同步任务
      </ActionButton>
      <div className="controls-end">
        <ActionButton
          icon={<SafetyCertificateOutlined />}
          loading={prechecking}
          disabled={!mayPrecheck}
          disabledReason={prechecking ? '正在预检，请稍候' : startBlockedReason}
          onClick={() => void validateSelection(board)}
        >
          数据预检
        </ActionButton>
        <ActionButton
          icon={<ClockCircleOutlined />}
          disabled={!maySchedule}
          disabledReason={startBlockedReason}
          onClick={() => void openScheduleDialog(board)}
        >
          定时启动
        </ActionButton>
        <ActionButton
          uiRole="delete"
          icon={<StopOutlined />}
          disabled={!anyExecutionLive}
          disabledReason="没有正在进行的任务"
          onClick={() => void stopTasks(board)}
        >
          停止全部
        </ActionButton>
        <ActionButton
          uiRole="primary"
          icon={<PlayCircleOutlined />}
          loading={taskListBusy}
          disabled={!mayStart}
          disabledReason={startBlockedReason}
          onClick={() => void board.openStartDialog()}
        >
          启动
        </ActionButton>
      </div>
    </section>
  );
}
