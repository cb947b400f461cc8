/*
 * Asks for a time and creates a schedule from the products selected on the board. The form exists
 * only while the board says that the dialog is open, so each opening starts with a fresh proposal
 * and no old failure. `createSchedule` checks the time, sends the plan and closes the dialog
 * through the board; here only its returned text is shown.
 */
import { Alert } from 'antd';
import { useState } from 'react';
import { ActionModal, useFocusAfter } from '../../kit/actions/index.ts';
import { DateField } from '../../kit/date-field.tsx';
import { FailureAlert } from '../../kit/failure-alert.tsx';
import { NotItsLinks } from '../not-its-links.tsx';
import { selectedStart } from '../start/index.ts';
import { TwinAlert } from '../twin-alert.tsx';
import { useBoard, useTaskBoard } from '../use-board.ts';
import { createSchedule } from './create-and-cancel.ts';
import { presetRunAt } from './run-time.ts';
import './schedules.css';

/**
 * Ties the submit button to the form by id. Enter thereby clicks that button, whose `onOk` sends
 * the plan, while the form's own submit is merely prevented.
 */
const FORM = 'schedule-form';

/** Schedules the selected products for a later time. */
export function ScheduleDialog() {
  const open = useBoard(state => state.scheduleDialogOpen);
  return open && <OpenDialog />;
}

function OpenDialog() {
  const board = useTaskBoard();
  useFocusAfter();
  const taskDate = useBoard(state => state.taskDate);
  const taskKeys = useBoard(state => state.startTaskKeys);
  const twins = useBoard(state => state.scheduleTwins);
  // Read during the render without subscribing. The hooks above are what bring about a new render.
  const { tasks: products, storeIds } = selectedStart(board.state());
  // Worked out once on opening, so a later render doesn't overwrite the time the seller has
  // entered.
  const [runAt, setRunAt] = useState(() => presetRunAt(taskDate, new Date()));
  // While this is true the button is busy, the time field is locked and the dialog can't be
  // closed.
  const [creating, setCreating] = useState(false);
  const [failure, setFailure] = useState('');

  const create = async () => {
    setCreating(true);
    // The text is empty after success, and also when the time or selection was refused, since a
    // toast has told that already. Either way an earlier failure disappears.
    setFailure(await createSchedule(board, runAt));
    setCreating(false);
  };
  return (
    <ActionModal
      open
      title="创建定时上架计划"
      okText="创建计划"
      cancelText="返回"
      // Enter in the form presses this button.
      okButtonProps={{ htmlType: 'submit', form: FORM }}
      confirmLoading={creating}
      onOk={() => void create()}
      onCancel={() => creating || board.change({ scheduleDialogOpen: false })}
    >
      <form id={FORM} className="schedule-dialog" onSubmit={event => event.preventDefault()}>
        <p>
          已选择 {products} 个商品、{storeIds.length} 家店铺，共 {taskKeys.length} 条任务，发布日期 {taskDate}
          。
        </p>
        <NotItsLinks taskKeys={taskKeys} />
        <TwinAlert question={twins} />
        <label htmlFor="schedule-run-at">执行时间</label>
        <DateField
          id="schedule-run-at"
          label="执行时间"
          withTime
          autoFocus
          disabled={creating}
          value={runAt}
          earliest={taskDate}
          latest={taskDate}
          change={setRunAt}
        />
        {failure ? (
          <FailureAlert failure={failure} />
        ) : (
          <Alert type="warning" showIcon title="到点时软件和店铺浏览器须保持打开并已登录" />
        )}
      </form>
    </ActionModal>
  );
}
