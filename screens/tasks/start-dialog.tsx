import { Alert, type AlertProps } from 'antd';
import { leavesDoubt } from '../../contract/phrases.ts';
import { ActionModal } from '../kit/actions/index.ts';
import type { PendingStart } from './start/protocol.ts';
import { useBoard, useTaskBoard } from './use-board.ts';
import './start-dialog.css';

/** The last question before products are published. */
export function StartDialog() {
  const board = useTaskBoard();
  const pending = useBoard(state => state.pendingStart);
  const running = useBoard(state => state.startInFlight);
  const error = useBoard(state => state.startError);
  return (
    <ActionModal
      title="启动上架任务"
      open={pending !== null}
      mask={{ closable: !running }}
      okText="启动"
      cancelText="关闭"
      // The seller can close the dialog meanwhile. The kit's own busy state would prevent this.
      okButtonProps={{ loading: running, disabled: running }}
      // A seller who presses Enter at once has not read what will be started.
      cancelButtonProps={{ autoFocus: true }}
      onOk={() => void board.startTasks()}
      onCancel={() => board.change({ pendingStart: null })}
    >
      <div className="start-dialog">
        {pending && <p>{scopeText(pending)}</p>}
        {running && (
          <Alert
            type="info"
            showIcon
            title="任务正在启动"
            description="可以关闭这个窗口，任务会继续进行，进度显示在任务列表中。"
          />
        )}
        {error && <Alert {...outcomeOf(error)} showIcon description={error} />}
      </div>
    </ActionModal>
  );
}

/** Without a clear answer, the tasks may be running. */
function outcomeOf(error: string): Pick<AlertProps, 'type' | 'title'> {
  const inDoubt = leavesDoubt(error) || /[未待]确认/.test(error);
  return inDoubt ? { type: 'warning', title: '启动结果未知' } : { type: 'error', title: '启动没有成功' };
}

function scopeText({ storeIds, tasks, taskKeys }: PendingStart): string {
  return `将在 ${storeIds.length} 家店铺上架 ${tasks} 个商品，共 ${taskKeys.length} 条任务。`;
}
