import type { RecordDeletion, RecordsClearing, RecordsReply } from '../../contract/assistant.ts';
import { ask, type Question } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { failureText } from '../kit/ui-report.ts';
import { fireWindowEvent } from '../kit/window-events.ts';

/** `open`: it is still being deleted, and will be gone later. */
type Deleted = 'done' | 'open' | 'declined';

const POLL_MS = 500;
const MOST_POLLS = 360;

const CLEAR: Question = {
  title: '清空助手记录？',
  content: '会停止正在处理的内容，并删除全部会话和任务记录。商品和方案仍会保留。',
  okText: '清空助手记录',
  cancelText: '返回',
  danger: true,
};
const NOT_DONE = '现在不能删除。请等正在进行的任务结束，再试一次。';

const IN_DOUBT = '软件没有回应，结果未知。请先看它是否还在，再决定是否重试。';

/** What to say about records that are still being deleted. */
export const STILL_DELETING = '还在删除。稍后会从列表中消失。';

/** Deletes records of the assistant. The seller is asked before everything is deleted, and before running work is stopped. */
export async function clearAssistantRecords(
  request: RecordDeletion | Pick<RecordsClearing, 'action'>,
): Promise<Deleted> {
  if (request.action === 'delete') return deleteRecords(request);
  if (!(await ask(CLEAR))) return 'declined';
  const ended = await deleteRecords({ action: 'clear', confirmed: true, stop: true });
  if (ended === 'done') fireWindowEvent('assistant-records-changed', { action: 'clear' });
  return ended;
}

async function deleteRecords(request: RecordDeletion | RecordsClearing): Promise<Deleted> {
  fireWindowEvent('assistant-history-changing', { ...request });
  let reply = await send(request);
  if (reply.running) {
    const mayStop = await ask({
      title: '停止后删除？',
      content: `${reply.message}。删除前会先停止它。`,
      okText: '停止并删除',
      cancelText: '保留',
      danger: true,
    });
    if (mayStop) return deleteRecords({ ...request, stop: true });
    fireWindowEvent('plan-list-changed');
    return 'declined';
  }
  for (let polls = 0; reply.pending && polls < MOST_POLLS; polls += 1) {
    await new Promise(resolve => setTimeout(resolve, POLL_MS));
    reply = await send(request);
  }
  if (!reply.done && !reply.pending) throw new Error(NOT_DONE);
  fireWindowEvent('plan-list-changed', { ...request });
  return reply.pending ? 'open' : 'done';
}

/** Asks again when the answer was lost, unless what has come since could be deleted as well. */
async function send(request: RecordDeletion | RecordsClearing): Promise<RecordsReply> {
  const invoke = () => invokeInBackground('agent.records', request, { unanswered: IN_DOUBT });
  // An attachment is named by its place, and another one may have that now.
  const isNamed = request.action === 'delete' && request.kind !== 'attachment';
  return invoke().catch(failure => {
    if (isNamed && failureText(failure) === IN_DOUBT) return invoke();
    throw failure;
  });
}
