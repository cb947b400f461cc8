/*
 * Checks the lines that HandoffProgressList builds for a product handed over to two stores. Each
 * case varies the second store's live entry or the hand-off, while the first store is published
 * throughout. The later parts cover products with several links, rows that are gone, and a start
 * by hand after a refused check.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  LinkOfTask,
  ListingTaskRow,
  PrecheckResult,
  TaskExecutionStatus,
} from '../../../contract/tasks.ts';
import type { TaskHandoff } from '../../kit/task-handoff.ts';
import { HandoffProgressList } from './handoff-progress.ts';

/**
 * The creation time, 01:00 UTC, is the dividing line for the cases with times: work that finished
 * earlier is ignored, and a seller's mark of 已取消 counts from then on.
 */
const HANDOFF: TaskHandoff = {
  version: 1,
  item_id: 'd1',
  product_record_id: 'rec1',
  publish_date: '2026-12-30',
  store_ids: ['s1', 's2'],
  auto_start: false,
  state: 'started',
  created_at: Date.parse('2026-12-30T01:00:00Z'),
  request_id: 'start-1',
  progress: { synced: true, validated: true },
};
/**
 * The first store is published by its row alone, without a live entry. That is why the unfinished
 * cases count 1/2.
 */
const ROWS = [
  { task_key: 'rec1:s1', 店铺后台名称: '暖屿家居', status: '已发布' },
  { task_key: 'rec1:s2', 店铺后台名称: '小满厨房', status: '待上架' },
] as ListingTaskRow[];

test('tells how far each store is, and what came of it all', () => {
  // State and status are joined by a dot, but equal words appear once: 待确认 and 发布待确认 give both,
  // twice 已取消 gives one. In the case that was refused at first, the running store outweighs the
  // blocked hand-off, so the result says 进行中 and not 未全部完成.
  const cases: [
    what: string,
    entry: Partial<TaskExecutionStatus>,
    handoff: Partial<TaskHandoff>,
    store: string,
    result: string,
  ][] = [
    ['waits', {}, {}, '等待执行', '进行中，1/2 店铺已发布'],
    ['runs', { state: '运行中', stage: '上传图片' }, {}, '进行中 · 上传图片', '进行中，1/2 店铺已发布'],
    ['has it', { state: '已完成', status: '已发布' }, {}, '已发布', '全部店铺已发布'],
    ['refused', { state: '失败', error: '类目需要资质' }, {}, '类目需要资质', '未全部完成，1/2 店铺已发布'],
    [
      'in doubt',
      { state: '待确认', status: '发布待确认' },
      {},
      '待确认 · 发布待确认',
      '未全部完成，1/2 店铺已发布',
    ],
    ['stopped', { state: '已取消', status: '已取消' }, {}, '已取消', '未全部完成，1/2 店铺已发布'],
    [
      'failed before it was handed over',
      { state: '失败', error: '类目需要资质', finished_at: '2026-12-30T00:59:00Z' },
      {},
      '等待执行',
      '进行中，1/2 店铺已发布',
    ],
    [
      'refused at first, then started by hand',
      { state: '运行中', stage: '上传图片' },
      { state: 'blocked', progress: { reason: '预检没有通过' } },
      '进行中 · 上传图片',
      '进行中，1/2 店铺已发布',
    ],
    [
      'in doubt, then marked by the seller',
      {
        state: '待确认',
        finished_at: '2026-12-30T01:05:00Z',
        manual_state: { status: '已取消', note: '', at: '2026-12-30T01:06:00Z' },
      },
      {},
      '已取消',
      '未全部完成，1/2 店铺已发布',
    ],
    ['never started', {}, { state: 'blocked' }, '未启动', '未全部完成，1/2 店铺已发布'],
    ['no answer', {}, { state: 'uncertain' }, '待核对', '待核对，1/2 店铺已发布'],
  ];
  for (const [what, entry, changes, store, result] of cases) {
    const live: Record<string, TaskExecutionStatus> = {};
    // A case without a state gets no live entry at all, which stands for a store that has not
    // begun.
    if (entry.state) live['rec1:s2'] = entry as TaskExecutionStatus;
    const lines = HandoffProgressList({ ...HANDOFF, ...changes }, ROWS, live, {});
    const texts = [...lines.stores, lines.result].map(({ text }) => text);
    assert.deepEqual(texts, ['已发布', store, result], what);
  }

  // The second store gets links of the product in its place.
  const links = ['k1', 'k2'].map(
    execution_key => ({ execution_key, status: '待上架', product_id: '' }) as LinkOfTask,
  );
  const [first, second] = ROWS as [ListingTaskRow, ListingTaskRow];
  const linked = [first, { ...second, multi_link: { items: links } }];
  const ofLink = (state: string, status = '') =>
    ({ state, status, execution_live: true }) as TaskExecutionStatus;
  // The entries are keyed by the links' execution keys, not by the task key rec1:s2. One finished
  // and one running link make 1/2, and since the store has begun, the blocked hand-off no longer
  // sets the text.
  const live = { k1: ofLink('已完成', '已发布'), k2: ofLink('运行中') };
  const { stores } = HandoffProgressList({ ...HANDOFF, state: 'blocked' }, linked, live, {});
  assert.equal(stores[1]?.text, '进行中（1/2 条）');

  // The seller may have deleted the product in the task table.
  const published = { state: '已完成', status: '已发布', stage: '已发布' } as TaskExecutionStatus;
  // Without rows, the first store counts as published through the status of its live entry. The
  // second has neither, so the count stays at 1/2.
  const { result } = HandoffProgressList(HANDOFF, [], { 'rec1:s1': published }, {});
  assert.match(result.text, /1\/2 店铺已发布/);
});

test('a product that is started by hand without a passed check has none ticked off', () => {
  const refused: TaskHandoff = {
    ...HANDOFF,
    state: 'blocked',
    progress: { synced: true, reason: '没有主图' },
  };
  // The second store is running and the first already has the product, so the hand-off is treated
  // as started although it was blocked.
  const live = { 'rec1:s2': { state: '运行中', stage: '上传图片' } as TaskExecutionStatus };
  const checkLine = (ok: boolean) => {
    const results = ['rec1:s1', 'rec1:s2'].map(key => [key, { ok } as PrecheckResult]);
    const { steps } = HandoffProgressList(refused, ROWS, live, Object.fromEntries(results));
    // The last step is the data check. As validated is missing from the progress, it is ticked off
    // only if the prechecks of both tasks passed.
    return steps.at(-1)?.text;
  };
  assert.deepEqual([checkLine(false), checkLine(true)], ['未完成', '✓']);
});
