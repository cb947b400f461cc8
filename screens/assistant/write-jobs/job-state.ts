import type { AssistantJob, JobStatus, SessionWork } from '../../../contract/assistant.ts';
import { writeButton } from './write-button.ts';

const OVER: readonly JobStatus[] = ['已完成', '已取消', '已替代'];

/** What the seller should look at: the newest job that isn't over, else the last one. */
export function currentJob({ jobs }: SessionWork): AssistantJob | undefined {
  return jobs.find(({ status }) => !OVER.includes(status)) ?? jobs[0];
}

/** How many of its values are written, such as 2/5. */
export function progressOf({ operations }: AssistantJob): string {
  return `${operations.filter(({ state }) => state === '已完成').length}/${operations.length}`;
}

export interface Standing {
  type: 'success' | 'info' | 'warning' | 'error';
  title: string;
}

/** What the seller should know before they read the values. */
export function standingOf(job: AssistantJob): Standing {
  const { recovery, submit_clicked } = job.context;
  if (recovery && submit_clicked)
    return { type: 'warning', title: '已点击提交、结果不明确：仅提示，不自动查询、修改或重试。' };
  if (recovery)
    return { type: 'warning', title: '写入时中断了，有一项结果未知。继续后先核对，只写入还没有写入的内容。' };
  switch (job.status) {
    case '待写入':
      return {
        type: 'warning',
        title: `现在还没有写入。${writeButton(job) ? '请核对下面的内容，再确认。' : '这里只供核对。'}`,
      };
    case '写入中':
      return { type: 'info', title: '正在写入。可以先去其他页面，不会中断。' };
    case '待核验':
      return { type: 'warning', title: '请先核对。继续后，只写入还没有写入的内容。' };
    case '失败':
      return { type: 'error', title: `没有全部写入，已写入 ${progressOf(job)}。` };
    case '已完成':
      return { type: 'success', title: `写入已结束，已写入 ${progressOf(job)}。` };
    case '已取消':
      return { type: 'info', title: `已取消，不会再写入。已写入 ${progressOf(job)}。` };
    case '已替代':
      return { type: 'info', title: '没有写入。助手后来列出了新的内容。' };
  }
}
