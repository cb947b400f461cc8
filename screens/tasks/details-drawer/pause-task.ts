import { message } from 'antd';
import { invokeInBackground } from '../../kit/command.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import type { TaskBoard } from '../board/index.ts';

/** Pauses a task with its links, or continues a paused one, and shows the result. */
export async function toggleTaskPause(board: TaskBoard, taskKey: string, paused: boolean): Promise<void> {
  const command = paused ? 'tasks.resume' : 'tasks.pause';
  try {
    const { note } = await invokeInBackground(command, { task_key: taskKey });
    void message.info(note || (paused ? '已继续执行' : '当前步骤完成后暂停'));
    await board.reloadLiveStatus();
  } catch (failure) {
    tellFailure(failure);
  }
}
