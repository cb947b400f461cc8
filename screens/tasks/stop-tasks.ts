import { message } from 'antd';
import { invokeInBackground } from '../kit/command.ts';
import { tellFailure } from '../kit/tell-failure.ts';
import type { TaskBoard } from './board/index.ts';

export async function stopTasks(board: TaskBoard): Promise<void> {
  const agreed = await board.ask({
    title: '停止全部任务？',
    content: '等待中和上架中的任务都会停下，包括多链接任务，记为“已取消”。已经提交给店铺的商品不会撤回。',
    okText: '停止全部',
    cancelText: '返回',
    danger: true,
  });
  if (!agreed) return;
  if (!board.state().anyExecutionLive) return void message.info('任务已经全部结束');
  try {
    await invokeInBackground('tasks.stop', {});
    void message.success('已停止全部任务');
  } catch (failure) {
    tellFailure(failure);
  }
  // Also after a failure, the list must show the present state of the tasks. If this read fails, the next one follows
  // by itself.
  await board.reloadLiveStatus().catch(() => {});
}
