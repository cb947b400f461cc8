import type { RecordDeletion, RecordsClearing, RecordsReply } from '../../contract/assistant.ts';
import { ask } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { fireWindowEvent } from '../kit/window-events.ts';

/** `open`: it is still being deleted, and will be gone later. */
export type Deleted = 'done' | 'open' | 'declined';

const POLL_MS = 500;
const MOST_POLLS = 360;

const NOT_DONE = '现在不能删除。请等正在进行的任务结束，再试一次。';

/** What to say about records that are still being deleted. */
export const STILL_DELETING = '还在删除。稍后会从列表中消失。';

/** Deletes records of the assistant. The seller is asked before everything is deleted, and before running work is stopped. */
export async function clearAssistantRecords(
  request: RecordDeletion | Pick<RecordsClearing, 'action'>,
): Promise<Deleted> {
  let wanted: RecordDeletion | RecordsClearing;
  if (request.action === 'clear') {
    const isConfirmed = await ask({
      title: '清空助手记录？',
      content: '会停止正在处理的内容，并删除全部会话和任务记录。商品和方案仍会保留。',
      okText: '清空助手记录',
      cancelText: '返回',
      danger: true,
    });
    if (!isConfirmed) return 'declined';
    wanted = { action: 'clear', confirmed: true, stop: true };
  } else wanted = request;

  fireWindowEvent('assistant-history-changing', { ...wanted });
  const send = (): Promise<RecordsReply> => invokeInBackground('agent.records', wanted);
  let reply = await send();
  if (reply.running) {
    const mayStop = await ask({
      title: '停止后删除？',
      content: `${reply.message}。删除前会先停止它。`,
      okText: '停止并删除',
      cancelText: '保留',
      danger: true,
    });
    if (!mayStop) {
      fireWindowEvent('plan-list-changed');
      return 'declined';
    }
    wanted = { ...wanted, stop: true };
    reply = await send();
  }
  for (let polls = 0; reply.pending && polls < MOST_POLLS; polls += 1) {
    await new Promise(resolve => setTimeout(resolve, POLL_MS));
    reply = await send();
  }
  if (reply.not_done) throw new Error(NOT_DONE);
  fireWindowEvent('plan-list-changed', { ...wanted });
  if (reply.pending) return 'open';
  if (wanted.action === 'clear') fireWindowEvent('assistant-records-changed', { action: 'clear' });
  return 'done';
}
