/*
 * Sends the selected tasks to be checked and repeats this with approvals until no result asks for
 * confirmation. Each round stores the fresh results on the board, shows the seller the warnings,
 * and turns the reply just shown into the approval for the next round. The loop also ends when the
 * seller declines or when a check yields no usable reply.
 */
import { message } from 'antd';
import type { PrecheckResult, TaskApprovals, TaskSelection, ValidationReply } from '../../contract/tasks.ts';
import { invokeInBackground } from '../kit/command.ts';
import { tellFailure } from '../kit/tell-failure.ts';
import { READ_LIMIT, SERVICE_READ_LIMIT } from '../kit/time-limit.ts';
import { isTypingTaken } from '../kit/unsaved-texts.ts';
import { missingTasks } from './allowed-actions.ts';
import type { TaskBoard } from './board/index.ts';
import { CHANGE_A_COPY } from './start/questions.ts';
import { storeLines } from './store-lines.ts';

/** Checks the selected products for the target stores. The seller can then approve the warnings. */
export async function validateSelection(board: TaskBoard): Promise<void> {
  if (!isTypingTaken()) return;
  const missing = missingTasks(board.state());
  if (missing) {
    void message.warning(missing);
    return;
  }
  const { targetStoreIds, startTaskKeys, taskDate } = board.state();
  // Copied once before the loop, so later rounds check the same tasks even if the ticks change
  // while the question is open.
  const selection = { task_keys: [...startTaskKeys], store_ids: [...targetStoreIds], publish_date: taskDate };
  let reply = await check(board, selection, { approve_duplicates: false, approve_low_prices: false });
  while (reply) {
    const warned = reply.results.filter(({ requires_confirmation }) => requires_confirmation);
    if (warned.length === 0) {
      if (reply.ok) void message.success(`已通过 ${reply.validated.length} 条任务的预检`);
      else void message.error('部分任务未通过预检，原因见“数据预检”一列');
      return;
    }
    if (!(await board.ask(warningsQuestion(warned)))) return;
    // Fingerprints of all results go along, not only of those with warnings.
    reply = await check(board, selection, approvalOf(reply.results));
  }
}

/** Undefined when the check has failed, or when the seller has opened another day or page meanwhile. */
async function check(
  board: TaskBoard,
  selection: TaskSelection,
  approvals: TaskApprovals,
): Promise<ValidationReply | null> {
  board.change({ prechecking: true });
  try {
    const reply = await invokeInBackground(
      'tasks.validate',
      { ...selection, ...approvals },
      SERVICE_READ_LIMIT,
    );
    // Read before the reply is handed back, so the board has the new results when the question
    // appears. If this read fails, the whole check counts as failed.
    board.change({ precheckResults: await invokeInBackground('tasks.prechecks', {}, READ_LIMIT) });
    // `publish_date` is the day that was open at the start, so a different day now means the reply
    // no longer fits the page.
    return board.shown() && board.state().taskDate === selection.publish_date ? reply : null;
  } catch (failure) {
    tellFailure(failure);
    return null;
  } finally {
    board.change({ prechecking: false });
  }
}

function warningsQuestion(warned: PrecheckResult[]) {
  // Results for which this text is equal share a line, so both the product and its warnings, in
  // order, must match.
  const lines = storeLines(warned, ({ product_label, warnings }) => [product_label, ...warnings].join('\n'));
  return {
    title: '预检有提醒，确认无误吗？',
    content: [
      lines.map(warningLine).join('\n'),
      '确认只针对以上任务的当前资料，不会启动上架。',
      CHANGE_A_COPY,
    ].join('\n\n'),
    okText: '确认无误',
    cancelText: '返回',
  };
}

function warningLine(alike: PrecheckResult[]): string {
  // Product and warnings are equal within a group, so the first result can speak for all. Only the
  // store differs, and a count replaces its name when there are several.
  const [{ product_label, 店铺后台名称, warnings }] = alike as [PrecheckResult];
  const stores = alike.length === 1 ? 店铺后台名称 : `${alike.length} 家店铺`;
  return `${product_label} · ${stores}：${warnings.join('；')}`;
}

/** Approves the listings as they were shown. A listing that has changed since then keeps its warnings. */
function approvalOf(results: PrecheckResult[]): TaskApprovals {
  return {
    approve_duplicates: true,
    approve_low_prices: true,
    approval_fingerprints: Object.fromEntries(
      results.map(({ task_key, fingerprint }) => [task_key, fingerprint]),
    ),
  };
}
