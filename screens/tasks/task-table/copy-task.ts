import { message } from 'antd';
import { invokeInBackground } from '../../kit/command.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import type { Product, TaskBoard } from '../board/index.ts';

/** Creates a new draft from a product's listing and opens it, when the seller agrees. */
export async function copyAsNewTask(board: TaskBoard, { row }: Product): Promise<void> {
  const { record_id, 任务编号, 商品编码 } = row;
  const agreed = await board.ask({
    title: '复制为新任务',
    content: `将 ${任务编号 || 商品编码} 的资料复制到新商品，原任务不变。店铺和发布日期要重新选择。`,
    okText: '复制',
    cancelText: '返回',
  });
  if (!agreed) return;

  board.change({ copyingRecordId: record_id });
  try {
    const { id } = await invokeInBackground('builder.copy_task', { record_id });
    void message.success('已复制，请为新商品选择店铺');
    // When the seller has opened another page meanwhile, they stay there.
    if (board.shown()) await board.openDraft(id);
  } catch (failure) {
    tellFailure(failure);
  } finally {
    board.change({ copyingRecordId: '' });
  }
}
