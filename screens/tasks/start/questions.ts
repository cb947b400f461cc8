/*
 * Words the questions that a start may put to the seller, and the sentence that says what will be
 * started. The functions only build texts from what they are given; asking and acting on the
 * answer is up to the caller.
 */
import { shortStoreName } from '../../../contract/stores.ts';
import type { PrecheckResult, ValidationReply } from '../../../contract/tasks.ts';
import type { Question } from '../../kit/actions/index.ts';
import type { BoardState } from '../board/state.ts';
import type { PendingStart } from './steps-to-running.ts';

/** A listing that has tasks can't be changed any more, also when the seller goes back to it. */
export const CHANGE_A_COPY =
  '商品已创建，资料不能再改。要修改，请复制为新商品，只选还没有它的店铺，再把原任务标记为已取消。';

const DUPLICATE = '店铺里可能已经有这个商品，要再次上架吗？';

/** More would hide the other facts. */
const MOST_NAMED_STORES = 8;

/** Asks for an approval of exactly those warnings that the check of the product has found. */
export function approvePrecheck(
  results: readonly PrecheckResult[],
  { duplicate_pending, error }: ValidationReply,
): Question {
  // A result without warnings still adds its error or a general line, so it doesn't vanish from
  // the question. The same warning in two stores is shown once, because of the `Set` below.
  const found = results.flatMap(result =>
    result.warnings.length > 0 ? result.warnings : [result.error || '需要人工确认'],
  );
  if (duplicate_pending) found.push(error);
  return {
    title: duplicate_pending ? DUPLICATE : 'SKU预警人工确认',
    content: [
      [...new Set(found)].join('\n'),
      '确认只针对本次方案、店铺及当前资料；尚未发送启动请求。',
      CHANGE_A_COPY,
    ].join('\n\n'),
    okText: '确认预警并继续',
    cancelText: '返回修改',
  };
}

export function approveDuplicates(error: string): Question {
  return { title: DUPLICATE, content: error, okText: '确认重复上架', cancelText: '返回', danger: true };
}

export function restartCancelled(message: string): Question {
  return {
    title: '这个任务之前取消过，要重新发布吗？',
    content: message || '确认后会从头执行这些任务。',
    okText: '重新发布',
    cancelText: '返回',
  };
}

export function stoppedStart(reason: string): Question {
  return {
    title: '自动启动已停止',
    content: `${reason}\n\n商品和上架任务都已保留，处理后可以在本页手动启动。\n\n${CHANGE_A_COPY}`,
    okText: '返回商品填写',
    cancelText: '留在本页',
  };
}

export function whatIsStarted(
  { storeIds, tasks, taskKeys }: PendingStart,
  { storeOptions, taskRows }: BoardState,
): string {
  const names = storeOptions.filter(({ record_id }) => storeIds.includes(record_id)).map(shortStoreName);
  // A store that isn't among the options would be missing from the names, so then only the number
  // is given. The same goes for more than eight: nine stores read “9 家店铺”.
  const isNamed = names.length === storeIds.length && names.length <= MOST_NAMED_STORES;
  const stores = isNamed ? names.join('、') : `${storeIds.length} 家店铺`;
  // False for several products and undefined for an unknown task; both lead to the number of
  // products instead of a title.
  const title = tasks === 1 && taskRows?.find(({ task_key }) => taskKeys.includes(task_key))?.商品标题;
  return `将在 ${stores} 上架${title ? `“${title}”` : ` ${tasks} 个商品`}，共 ${taskKeys.length} 条任务。`;
}
