/*
 * Runs dismissTaskRows three times with the same products: without consent, with consent but a
 * failing command, and with both. Only the last run may change the board and the stored hand-off.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { message } from 'antd';
import type { ListingTaskRow } from '../../contract/tasks.ts';
import type { TaskHandoff } from '../kit/task-handoff.ts';
import { createTaskBoard } from './board/index.ts';
import { dismissTaskRows } from './dismiss-products.ts';

test('dismissed products leave list, selection, details and the card above, but only with consent and once it is stored', async () => {
  const toasts: string[] = [];
  for (const kind of ['success', 'error'] as const)
    mock.method(message, kind, (text: string) => void toasts.push(`${kind} ${text}`));
  const sent: unknown[] = [];
  let agreed = false;
  let answer = () => Promise.reject(new Error('助手正忙'));
  // Looks up answer at each call, so the test can let the command succeed later on.
  const invoke = (...command: unknown[]) => {
    sent.push(command);
    return answer();
  };
  Object.assign(window, { listingApp: { invoke } });
  const board = createTaskBoard({ ask: async () => agreed, navigate: async () => true });
  board.change({
    taskRows: ['r1', 'r2', 'r3', 'r4'].map(record_id => ({ record_id }) as ListingTaskRow),
    selectedRecordIds: ['r1', 'r2'],
    detailsRecordId: 'r1',
  });
  const handoff: TaskHandoff = {
    version: 1,
    item_id: 'd1',
    product_record_id: 'r1',
    publish_date: '2026-03-07',
    store_ids: ['s1'],
    auto_start: false,
    state: 'started',
    created_at: 1,
  };
  // The hand-off has to be in the session storage as well, because the board's value is read from
  // there again after a removal.
  sessionStorage.setItem('publish.handoff.last', JSON.stringify(handoff));
  board.change({ latestHandoff: handoff });
  const listed = () => board.state().taskRows?.map(({ record_id }) => record_id);

  await dismissTaskRows(board, ['r1', 'r4']);
  // Without consent, no command goes out.
  assert.deepEqual(sent, []);

  agreed = true;
  await dismissTaskRows(board, ['r1', 'r4']);
  // The command was refused, so all four rows and the hand-off are still there.
  assert.equal(listed()?.length, 4);
  assert.deepEqual(board.state().latestHandoff, handoff);

  answer = async () => ({}) as never;
  await dismissTaskRows(board, ['r1', 'r4']);
  assert.deepEqual(sent.at(-1), ['tasks.dismiss', { record_ids: ['r1', 'r4'] }]);
  const { selectedRecordIds, detailsRecordId, latestHandoff } = board.state();
  // r1 leaves the list, the selection and the details; r4 was only in the list. r2 stays selected.
  assert.deepEqual([listed(), selectedRecordIds, detailsRecordId], [['r2', 'r3'], ['r2'], '']);
  // Its card would stand there without a title.
  assert.deepEqual([latestHandoff, sessionStorage.length], [null, 0]);
  // One message for each of the two runs with consent, and none for the declined one.
  assert.deepEqual(toasts, ['error 助手正忙', 'success 已取消，再次加载飞书任务可恢复显示']);
});
