import { isProgress, type ProgressEvent, type SidecarEvent } from '../../../contract/events.ts';

/** What the frame shows while nothing is under way. */
export const IDLE_STATUS: ProgressEvent = { stage: '空闲', message: '等待任务', progress: 0 };

const FINISH_WORDS = [
  '成功',
  '失败',
  '取消',
  '需核对',
  '未知',
  '空闲',
  '已发布',
  '已提交',
  '已完成',
  'idle',
  'finished',
  'completed',
  'failed',
  'canceled',
  'cancelled',
];

/** The status after an event: the step that runs, or the idle one when the last step has ended. */
export function nextStatus(status: ProgressEvent, event: SidecarEvent): ProgressEvent {
  if (!isProgress(event)) return status;
  return isFinished(event) ? IDLE_STATUS : event;
}

function isFinished(event: ProgressEvent): boolean {
  if (event.execution_live === true) return false;
  const word = String(event.stage || event.state || '');
  return FINISH_WORDS.some(finish => word.includes(finish));
}
