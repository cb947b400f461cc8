import { Alert } from 'antd';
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
        {error && <Alert type="error" showIcon title="启动没有成功，或结果未知" description={error} />}
      </div>
    </ActionModal>
  );
}

function scopeText({ storeIds, tasks, taskKeys }: PendingStart): string {
  return `将在 ${storeIds.length} 家店铺上架 ${tasks} 个商品，共 ${taskKeys.length} 条任务。`;
}
