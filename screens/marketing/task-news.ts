import type { MarketingTask } from '../../contract/marketing.ts';
import { userErrorText } from '../kit/error-text.ts';

interface TaskNews {
  type: 'info' | 'success' | 'warning' | 'error';
  title: string;
  reason: string;
}

/** A task that waits, on a computer on which only the seller can register it. */
const FOR_SELLER = '待你设置';

/** How far a task is, or its part for a store or a product. `isManual`: nobody but the seller registers the activities. */
export function taskStatus(status: string, isManual: boolean | undefined): string {
  return isManual && status === '待执行' ? FOR_SELLER : status;
}

const FOUND = '软件没有收到答复。已找到这次任务，不会重复提交。';

/** What the seller reads about a plan that was handed over. `wasFound`: its answer was lost, but its task was in the list. */
export function taskNews(task: Partial<MarketingTask>, wasFound = false): TaskNews {
  const news = outcome(task);
  if (!wasFound || news.type === 'error') return news;
  return { ...news, type: news.type === 'info' ? 'warning' : news.type, reason: FOUND };
}

function outcome({ status, execution_error, submitted, submit_intent }: Partial<MarketingTask>): TaskNews {
  if (submitted) return { type: 'success', title: '活动已报名', reason: '已提交平台，报名结果已核验' };
  if (status === '执行中' && !submit_intent)
    return { type: 'info', title: '正在报名活动', reason: '可以先去其他页面，不会中断' };
  // Nobody knows whether the stores have it, whatever the reason is.
  if (submit_intent || status === '待核验') {
    const reason = '已进入提交阶段；结果待核验，不会重复提交';
    return status === '执行中'
      ? { type: 'info', title: '正在报名活动', reason }
      : { type: 'warning', title: '报名结果待核验', reason };
  }
  const reason = userErrorText(execution_error) || '本次未提交平台；请查看任务状态';
  return status === '待执行'
    ? { type: 'info', title: '已放入营销任务，还没有报名', reason }
    : { type: 'error', title: '活动没有报名', reason };
}
