/*
 * Renders the links dialog on a real board with a stubbed app bridge, opens it through the board's
 * state and reads the store checkboxes from the page. A store that already has the product must be
 * marked as such and start unticked, while the other starts ticked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { RUN_PUBLISHED } from '../../contract/runs.ts';
import { type ListingTaskRow, taskKey } from '../../contract/tasks.ts';
import { createTaskBoard } from './board/index.ts';
import { LinksDialog } from './links-dialog.tsx';
import { BoardContext } from './use-board.ts';

test('links are offered for the stores of the product that don’t have it yet', async () => {
  // Only the list of rounds gets an answer. Any other command fails, so the store choices have to
  // appear without its data.
  const invoke = async (_: string, { action }: { action?: string } = {}) =>
    action === 'v2_round_list' ? { rounds: [] } : Promise.reject(new Error('磁盘已满'));
  Object.assign(window, { listingApp: { invoke } });
  const task = (store: string, status: string) =>
    ({
      record_id: 'r1',
      store_record_id: store,
      task_key: taskKey('r1', store),
      status,
      店铺编号: store,
      店铺后台名称: `${store}旗舰店`,
    }) as ListingTaskRow;
  const board = createTaskBoard({ ask: async () => true, navigate: async () => true });
  const root = createRoot(document.getElementById('root') as HTMLElement);
  await act(async () =>
    root.render(
      <BoardContext value={board}>
        <LinksDialog />
      </BoardContext>,
    ),
  );
  const taskRows = [task('s1', RUN_PUBLISHED), task('s2', '待上架')];
  // Only the task rows and the record id are set. The dialog reads its stores from the board's
  // products, so this also relies on the board deriving those from the rows.
  await act(async () => board.change({ taskRows, linksRecordId: 'r1' }));
  const choices = [...document.querySelectorAll('.ant-checkbox-wrapper')].map(label => [
    label.textContent,
    label.querySelector('input')?.checked,
  ]);
  assert.deepEqual(choices, [
    ['s1旗舰店 · s1（已上架）', false],
    ['s2旗舰店 · s2', true],
  ]);
  await act(async () => root.unmount());
});
