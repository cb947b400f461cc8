import { isProgress, type ProgressEvent, SIDECAR_OVER, type SidecarEvent } from '../../contract/events.ts';
import type { TaskState } from '../../contract/tasks.ts';
import { redactSecrets } from '../kit/error-text.ts';
import { stateLabel } from '../kit/labels.ts';

/** The step that runs now, as the top bar and the home page show it. */
export interface Status extends ProgressEvent {
  stage: string;
  message: string;
  progress: number;
}

/** While nothing runs. */
export const IDLE_STATUS: Status = { stage: '空闲', message: '等待任务', progress: 0 };

/** A paused task still names the stage that it had reached. */
const PAUSED: TaskState = '已暂停';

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

/** The status after an event. When a step has ended, the status is idle again. */
export function nextStatus(status: Status, event: SidecarEvent): Status {
  if (event.type === SIDECAR_OVER) return IDLE_STATUS;
  if (!isProgress(event)) return status;
  if (isFinished(event)) return IDLE_STATUS;
  return {
    ...event,
    stage: stateLabel(event.state === PAUSED ? PAUSED : event.stage || event.state),
    message: redactSecrets(event.message ?? ''),
    progress: Math.round(Math.min(Math.max(Number(event.progress) || 0, 0), 100)),
  };
}

function isFinished(event: ProgressEvent): boolean {
  if (event.execution_live === true) return false;
  const word = String(event.stage || event.state || '');
  return FINISH_WORDS.some(finish => word.includes(finish));
}
