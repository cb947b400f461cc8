import { CheckOutlined, CloseOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { useEffect } from 'react';
import type { CommanderTaskState } from '../../../contract/commander.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { usePolled } from '../../kit/polling.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import './commander.css';

const TASK_POLL_MS = 4000;
/** The task still waits for the step that it has begun. */
const WAITING: readonly CommanderTaskState[] = ['running', 'paused', 'stopping'];

interface Props {
  /** The task that waits. */
  taskId?: string;
  checking: boolean;
  finish(): void;
  cancel(): void;
  /** The task has ended without the seller's input. */
  drop(): void;
}

/** Stands above the page while the task commander waits for a connection or a key that only the seller may type in. */
export function CommanderNotice({ taskId, checking, finish, cancel, drop }: Props) {
  const { content: tasks } = usePolled(TASK_POLL_MS, () =>
    invokeInBackground('commander.list', {}, READ_LIMIT),
  );
  const isOver =
    taskId !== undefined &&
    tasks?.some(({ id, state }) => id === taskId && WAITING.includes(state)) === false;
  useEffect(() => {
    if (isOver) drop();
  });
  return (
    <Alert
      className="commander-notice"
      type="info"
      showIcon
      title="任务正在等待你完成安全输入"
      description="请在设置页填写并保存所需连接或密钥，然后点击完成核对。"
      action={
        <>
          <ActionButton
            uiRole="functional"
            size="small"
            icon={<CheckOutlined />}
            loading={checking}
            onClick={finish}
          >
            完成核对
          </ActionButton>
          <ActionButton uiRole="delete" size="small" icon={<CloseOutlined />} onClick={cancel}>
            取消输入
          </ActionButton>
        </>
      }
    />
  );
}
