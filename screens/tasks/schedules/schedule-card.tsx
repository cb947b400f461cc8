/*
 * Shows the schedules on the board, and lets the seller tick and cancel them. The card itself only
 * chooses between the table, the hints, the loading state and the failure, all from board state.
 * Ticks and the current page live in the inner component, which passes them to the table and
 * clears them once a cancel has gone through. After that the plans and task states are read again,
 * which brings the new rows in through the board.
 */
import { ClockCircleOutlined, ReloadOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { useState } from 'react';
import { linkStatus } from '../../../contract/task-phases.ts';
import type { TaskSchedule } from '../../../contract/tasks.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { Card, EmptyState, LoadingState } from '../../kit/page/index.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { useBoard, useTaskBoard } from '../use-board.ts';
import { cancelSchedules, refreshPlans, scheduleCancellable } from './create-and-cancel.ts';
import { SCHEDULES_A_PAGE, ScheduleTable } from './schedule-table.tsx';
import { useStandingRows } from './use-standing-rows.ts';
import './schedules.css';

/** The schedules and their results. Those of links stand with the links. */
export function ScheduleCard() {
  const board = useTaskBoard();
  const schedules = useBoard(state => state.taskSchedules);
  const failure = useBoard(state => state.scheduleReadFailure);
  // Missing rows, and rows without links, count as no links, so the answer is false until the
  // tasks are there.
  const hasPlannedLinks = useBoard(({ taskRows, liveStatus }) => {
    const links = taskRows?.flatMap(({ multi_link }) => multi_link?.items ?? []) ?? [];
    return links.some(link => linkStatus(link, liveStatus) === 'planned');
  });
  const { rows, area } = useStandingRows(schedules);
  // A failed read shows in one of two places. With earlier schedules at hand they stay visible and
  // the note says they weren't updated; without rows the failure takes the place of the table.
  return (
    <Card
      {...area}
      className="schedule-card"
      data-action-section="schedules"
      title={
        <>
          <ClockCircleOutlined aria-hidden /> 定时上架计划
        </>
      }
      note={
        schedules && failure ? <StatusTag kind="warning">暂时没有更新</StatusTag> : '到点自动启动所选任务'
      }
      actions={
        <ActionButton size="small" icon={<ReloadOutlined />} onClick={board.refreshSchedules}>
          刷新
        </ActionButton>
      }
    >
      {rows && rows.length > 0 && <Schedules schedules={rows} />}
      {hasPlannedLinks && <p className="state">链接的定时计划在“多链接任务”里。</p>}
      {rows?.length === 0 && !hasPlannedLinks && (
        <p className="state">还没有计划。勾选商品后点“定时启动”，即可安排上架时间。</p>
      )}
      {/* The button that reads again is in the head. */}
      {!rows && (failure ? <EmptyState title="没能读到计划" /> : <LoadingState text="正在读取计划…" />)}
    </Card>
  );
}

function Schedules({ schedules }: { schedules: readonly TaskSchedule[] }) {
  const board = useTaskBoard();
  const [selectedIds, setSelectedIds] = useState<readonly string[]>([]);
  const [page, setPage] = useState(1);

  const selectPage = () => {
    // Pages count from 1: page 2 takes the indexes 10 to 19, and with 12 plans just the last two.
    // The order must be the one the table shows.
    const shown = schedules.slice((page - 1) * SCHEDULES_A_PAGE, page * SCHEDULES_A_PAGE);
    // Replaces earlier ticks instead of adding to them, and leaves out plans that have ended.
    setSelectedIds(shown.filter(scheduleCancellable).map(({ id }) => id));
  };
  const cancel = async (ids: readonly string[]) => {
    // When the outcome is unknown the ticks stay, so the seller can try again at once. A partly
    // failed cancel counts as done and goes on.
    if (!(await cancelSchedules(ids))) return;
    setSelectedIds([]);
    await refreshPlans(board);
  };
  return (
    <>
      <Alert
        type="info"
        showIcon
        title="到点前请保持软件和对应店铺浏览器打开并已登录；错过执行时间后不会自动补执行。"
      />
      <div className="controls">
        <ActionButton onClick={selectPage}>全选当前页可取消计划</ActionButton>
        <ActionButton onClick={() => setSelectedIds([])}>清除勾选</ActionButton>
        <ActionButton
          uiRole="delete"
          disabled={selectedIds.length === 0}
          disabledReason="请先勾选计划"
          onClick={() => cancel(selectedIds)}
        >
          取消所选 {selectedIds.length} 项
        </ActionButton>
      </div>
      <ScheduleTable
        schedules={schedules}
        page={page}
        turnTo={next => {
          // The ticks go with the page, so the cancel button never counts plans that are out of
          // sight.
          setPage(next);
          setSelectedIds([]);
        }}
        selectedIds={selectedIds}
        select={setSelectedIds}
        cancel={id => cancel([id])}
      />
    </>
  );
}
