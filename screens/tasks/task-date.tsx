import { Input } from 'antd';
import { useEffect, useState } from 'react';
import { isValidPublishDate } from '../../contract/readiness/index.ts';
import { useBoard, useTaskBoard } from './use-board.ts';

const TYPING_PAUSE_MS = 500;

/** The day whose tasks are on show. */
export function TaskDate() {
  const board = useTaskBoard();
  const taskDate = useBoard(state => state.taskDate);
  const taskListBusy = useBoard(state => state.taskListBusy);
  const [typed, type] = useState<string | null>(null);

  const settle = () => {
    type(null);
    if (typed !== taskDate && isPublishDay(typed)) board.changeTaskDate(typed);
  };
  // The field reports a day for every digit: the 1st on the way to the 12th, the year 20 on the way to 2027.
  useEffect(() => {
    if (!isPublishDay(typed)) return;
    const timer = setTimeout(settle, TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  });

  return (
    <Input
      id="task-date"
      className="task-date"
      type="date"
      aria-label="发布日期"
      disabled={taskListBusy}
      value={typed ?? taskDate}
      onChange={event => type(event.target.value)}
      onBlur={settle}
    />
  );
}

function isPublishDay(typed: string | null): typed is string {
  return typed?.startsWith('20') === true && isValidPublishDate(typed);
}
