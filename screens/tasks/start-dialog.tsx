import { Alert, type AlertProps } from 'antd';
import { leavesDoubt, withoutQuotes } from '../../contract/unclear-failures.ts';
import { ActionModal, useFocusAfter } from '../kit/actions/index.ts';
import { SampleTag } from '../kit/page/index.ts';
import { NotItsLinks } from './not-its-links.tsx';
import { whatIsStarted } from './start/questions.ts';
import type { PendingStart } from './start/steps-to-running.ts';
import { TwinAlert } from './twin-alert.tsx';
import { useBoard, useTaskBoard } from './use-board.ts';
import './start-dialog.css';

/** The last question before products are published. */
export function StartDialog() {
  const pending = useBoard(state => state.pendingStart);
  return pending && <OpenDialog pending={pending} />;
}

function OpenDialog({ pending }: { pending: PendingStart }) {
  const board = useTaskBoard();
  const scope = useBoard(state => whatIsStarted(pending, state));
  useFocusAfter();
  const running = useBoard(state => state.startInFlight);
  const error = useBoard(state => state.startError);
  // Without a clear answer, the tasks may be running.
  const inDoubt = leavesDoubt(error) || /[未待]确认/.test(withoutQuotes(error));
  const outcome: Pick<AlertProps, 'type' | 'title' | 'description'> = inDoubt
    ? { type: 'warning', title: error }
    : { type: 'error', title: '启动没有成功', description: error };
  return (
    <ActionModal
      open
      title="启动上架任务"
      mask={{ closable: !running }}
      okText={pending.twins ? '仍然启动' : '启动'}
      cancelText="关闭"
      // The seller can close the dialog meanwhile. The kit's own busy state would prevent this. After an unclear answer,
      // they first have to look at the list behind it.
      okButtonProps={{ loading: running, disabled: running || inDoubt }}
      // A seller who presses Enter at once has not read what will be started.
      cancelButtonProps={{ autoFocus: true }}
      onOk={({ currentTarget }) => {
        // This button will be disabled. The other one is for whoever wants to leave the dialog.
        (currentTarget.previousElementSibling as HTMLElement | null)?.focus();
        void board.startTasks();
      }}
      onCancel={() => board.change({ pendingStart: null })}
    >
      <div className="start-dialog">
        <p>
          {scope} <SampleTag />
        </p>
        <NotItsLinks taskKeys={pending.taskKeys} />
        <TwinAlert question={pending.twins} />
        {running && (
          <Alert
            type="info"
            showIcon
            title="任务正在启动"
            description="可以关闭这个窗口，任务会继续进行，进度显示在任务列表中。"
          />
        )}
        {error && <Alert {...outcome} showIcon />}
      </div>
    </ActionModal>
  );
}
