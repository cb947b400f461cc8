import { localDay } from '../../../contract/days.ts';

const HALF_HOUR_MS = 30 * 60_000;

const SHORTEST_NOTICE_MS = 10 * 60_000;

/** The proposed time: nine o'clock on a later day, or soon when the day is today. */
export function presetRunAt(taskDate: string, now: Date): string {
  if (taskDate !== localDay(now)) return `${taskDate}T09:00`;
  const next = new Date(Math.ceil((now.getTime() + SHORTEST_NOTICE_MS) / HALF_HOUR_MS) * HALF_HOUR_MS);
  return localDay(next) === taskDate ? `${taskDate}T${next.toTimeString().slice(0, 5)}` : `${taskDate}T23:59`;
}

export function runTimeFault(runAt: string, taskDate: string): string {
  if (!runAt) return '请选择执行时间';
  if (runAt.slice(0, 10) !== taskDate) return '执行日期必须与当前加载的任务日期一致';
  return new Date(runAt) > new Date() ? '' : '请选择将来的时间';
}
