import { message } from 'antd';
import type { TaskPhase } from '../../contract/task-phases.ts';
import { invokeInBackground } from '../kit/command.ts';
import { forgetTaskHandoffs, readLatestTaskHandoff } from '../kit/task-handoff.ts';
import { tellFailure } from '../kit/tell-failure.ts';
import type { TaskBoard } from './board/index.ts';

export const NOT_DISMISSIBLE = '只能移出失败或已取消的商品';

/** Removes products from the day's list when the seller agrees. The next sync brings them back. */
export async function dismissTaskRows(board: TaskBoard, recordIds: readonly string[]): Promise<void> {
  const agreed = await board.ask({
    title: '把商品移出列表？',
    content: `${recordIds.length} 个商品将不再显示在任务列表中。店铺里的商品和任务记录不变，再次同步任务会恢复显示。`,
    okText: '移出列表',
    cancelText: '返回',
  });
  if (!agreed) return;
  try {
    await invokeInBackground('tasks.dismiss', { record_ids: [...recordIds] });
  } catch (failure) {
    tellFailure(failure);
    return;
  }
  forgetTaskHandoffs(recordIds);
  const { taskRows, selectedRecordIds } = board.state();
  board.change({
    taskRows: taskRows?.filter(row => !recordIds.includes(row.record_id)) ?? null,
    selectedRecordIds: selectedRecordIds.filter(id => !recordIds.includes(id)),
    detailsRecordId: '',
    latestHandoff: readLatestTaskHandoff(),
  });
  void message.success('已取消，再次加载飞书任务可恢复显示');
}

/**
 * Whether the seller may remove a product from the list. A product that nobody tries again would stay there for ever.
 */
export function isDismissible(phase: TaskPhase | undefined): boolean {
  return phase === 'failed' || phase === 'cancelled';
}
