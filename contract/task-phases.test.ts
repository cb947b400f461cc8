/*
 * Checks how the phase of a task or a product follows from its table row, its executions, its
 * links and the seller's marks. Small builders fill in neutral values, so that a case names only
 * what matters to it. Each test runs a table of cases, with the wanted phase first, through
 * `taskItemStatus` or `taskRowStatus`. Executions reach these in a map: under `r:` and the store
 * for a task itself, under `k` for a link.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  isInStore,
  type LiveStatus,
  type ProductTaskRow,
  type TaskPhase,
  taskItemStatus,
  taskRowStatus,
} from './task-phases.ts';
import type { LinkOfTask, ListingTaskRow, ManualState, TaskExecutionStatus } from './tasks.ts';

/**
 * 任务状态 follows `status` unless a case sets it: without an execution, a failure is found by 失败 in
 * 任务状态, while 已发布 and the unclear states are read from `status`.
 */
const task = (store: string, fields: Partial<ListingTaskRow> = {}) =>
  ({
    record_id: 'r',
    store_record_id: store,
    task_key: `r:${store}`,
    status: '待上架',
    任务状态: fields.status ?? '待上架',
    manual_state: null,
    ...fields,
  }) as ListingTaskRow;
/**
 * An empty `finished_at` ranks after any time when a product is compared with its links, but it is
 * never later than a mark, so it can't outdate one.
 */
const live = (fields: Partial<TaskExecutionStatus>) =>
  ({
    stage: '',
    status: '',
    execution_live: false,
    manual_state: null,
    finished_at: '',
    ...fields,
  }) as TaskExecutionStatus;
/**
 * Times are compared as text, so all need this one format. The default lies an hour before the end
 * of PUBLISHED, whose answer therefore outdates the mark.
 */
const mark = (status: string, at = '2026-03-02T08:00'): ManualState => ({ status, note: '', at });
const link = (display_status: string, fields: Partial<LinkOfTask> = {}): LinkOfTask => ({
  plan_id: '',
  display_index: 1,
  title: '',
  first_image: { path: '', name: '' },
  display_status,
  status: display_status,
  sync_pending: false,
  product_id: '',
  execution_key: '',
  ...fields,
});
const links = (...items: LinkOfTask[]) => task('a', { multi_link: { items } });

const PUBLISHED = live({
  state: '已完成',
  stage: '已发布',
  status: '已发布',
  finished_at: '2026-03-02T09:00',
});
const FAILED = live({ state: '失败', stage: '发布失败', status: '发布失败' });
const UNCLEAR = live({ state: '待确认', stage: '已提交上架', status: '发布待确认' });
const CANCELLED = live({ state: '已取消', stage: '已取消', status: '已取消' });

test('a task stands as its execution, its marks and the task table say, in this order', () => {
  // A mark of 08:00 gives way to a published or unclear answer of 09:00, one of 10:00 stands.
  // CANCELLED at 09:00 is no such answer, so the earlier mark still makes it a success. A mark
  // with an unknown status changes nothing, and a running or paused execution is returned before
  // marks are looked at.
  const cases: [wanted: TaskPhase, item: ListingTaskRow, execution?: TaskExecutionStatus][] = [
    ['waiting', task('a')],
    ['paused', task('a', { manual_state: mark('失败') }), live({ state: '已暂停', execution_live: true })],
    ['running', task('a', { manual_state: mark('已取消') }), live({ state: '等待', execution_live: true })],
    ['waiting', task('a'), live({ state: '运行中' })],
    // The other tasks of the batch are still running.
    ['success', task('a'), { ...PUBLISHED, execution_live: true }],
    ['failed', task('a'), { ...FAILED, execution_live: true }],

    ['success', task('a', { manual_state: mark('已完成（人工标记）') })],
    ['cancelled', task('a'), { ...FAILED, manual_state: mark('已取消') }],
    ['failed', task('a', { manual_state: mark('不认识') }), FAILED],
    // Marked while the store was working on the product, or after the store had answered.
    ['success', task('a'), { ...PUBLISHED, manual_state: mark('已取消') }],
    [
      'uncertain',
      task('a', { manual_state: mark('已取消') }),
      { ...UNCLEAR, finished_at: '2026-03-02T09:00' },
    ],
    ['cancelled', task('a'), { ...PUBLISHED, manual_state: mark('已取消', '2026-03-02T10:00') }],
    // The mark has stopped the run.
    [
      'success',
      task('a'),
      { ...CANCELLED, finished_at: '2026-03-02T09:00', manual_state: mark('已完成（人工标记）') },
    ],

    ['success', task('a', { status: '已发布' }), live({ state: '已计划' })],
    ['planned', task('a'), live({ state: '已计划' })],
    ['uncertain', task('a'), UNCLEAR],
    ['uncertain', task('a'), { ...FAILED, stage: '已提交上架' }],
    ['cancelled', task('a'), CANCELLED],
    ['uncertain', task('a', { status: '发布待确认' })],
    ['failed', task('a', { status: '发布失败' })],
  ];
  for (const [index, [wanted, item, execution]] of cases.entries()) {
    const liveStatus: LiveStatus = execution ? { [item.task_key]: execution } : {};
    assert.equal(taskItemStatus(item, liveStatus), wanted, `case ${index}`);
  }
});

test('a task with several links stands as they do', () => {
  // Without the number, or an execution that says 已发布, a link that reads 已发布 counts as waiting.
  const published = link('已发布', { product_id: '1' });
  // A failed link decides over a published one, and a pending sync makes a link uncertain, which
  // comes before failed. Cancelled needs all links to be so: beside a published one, the task is
  // waiting.
  const cases: [wanted: TaskPhase, item: ListingTaskRow][] = [
    ['waiting', links()],
    ['running', links(link('发布失败'), link('待上架', { execution_key: 'k' }))],
    ['uncertain', links(link('发布失败'), { ...published, sync_pending: true })],
    ['failed', links(published, link('发布失败'))],
    ['cancelled', links(link('已取消'), link('已取消'))],
    ['success', links(published, published)],
    ['waiting', links(published, link('已发布'))],
    ['waiting', links(published, link('已取消'))],
  ];
  for (const [index, [wanted, item]] of cases.entries())
    assert.equal(
      taskItemStatus(item, { k: live({ state: '等待', execution_live: true }) }),
      wanted,
      `case ${index}`,
    );
});

test('the last start counts, of the product itself or of its links', () => {
  const at = (hour: number) => `2026-03-02T${hour}:00`;
  const failed = { ...FAILED, finished_at: at(12) };
  // Being planned ranks it after all ended executions, so its 12:00 plays no part in that order.
  const planned = live({ state: '已计划', finished_at: at(12) });
  const failedLink = (fields?: Partial<ManualState>) =>
    task('a', {
      multi_link: { items: [link('发布失败', { execution_key: 'k' })] },
      manual_state: fields ? { ...mark('已取消'), ...fields } : null,
    });
  const own = { status: '已发布', product_id: '1' };
  const publishedBefore = { ...failedLink(), ...own };
  // With the link ended at 12:00, an own end at 11:00 leaves the decision to the link, while one
  // at 13:00 makes the product count alone. An own run that goes on is added to the phases of the
  // links, so running wins over planned.
  const cases: [wanted: TaskPhase, item: ListingTaskRow, link: TaskExecutionStatus, own?: object][] = [
    ['planned', failedLink(), planned],
    ['failed', publishedBefore, failed, { ...PUBLISHED, finished_at: at(11) }],
    ['success', publishedBefore, failed, { ...PUBLISHED, finished_at: at(13) }],
    ['planned', failedLink(), failed, live({ state: '已计划' })],
    ['running', failedLink(), planned, live({ state: '运行中', execution_live: true })],
    ['uncertain', failedLink(), failed, { ...UNCLEAR, finished_at: at(13) }],
    // The seller's mark is about the links, too.
    ['cancelled', failedLink({ at: at(11) }), failed],
    ['uncertain', failedLink({ at: at(11) }), { ...UNCLEAR, finished_at: at(12) }],
    ['cancelled', failedLink({ at: at(13) }), { ...UNCLEAR, finished_at: at(12) }],
    ['planned', failedLink({ at: at(13) }), planned],
  ];
  for (const [index, [wanted, item, ofLink, ofProduct]] of cases.entries()) {
    const liveStatus = { k: ofLink, ...(ofProduct && { 'r:a': ofProduct as TaskExecutionStatus }) };
    assert.equal(taskItemStatus(item, liveStatus), wanted, `case ${index}`);
    // `product_id` only tells the rows with status 已发布 apart here: they stay in the store even
    // when a later link has failed.
    assert.equal(isInStore(item, liveStatus), item.product_id === '1', `case ${index}`);
  }
  const partly = links(link('已发布', { product_id: '1' }), link('发布失败'));
  assert.deepEqual([taskItemStatus(partly, {}), isInStore(partly, {})], ['failed', true]);
});

const DONE = { status: '已发布' };
const product = (stores: string[], ...items: ListingTaskRow[]): ProductTaskRow => ({
  ...(items[0] as ListingTaskRow),
  completion_store_ids: stores,
  items,
});

test('a product is finished once it is in all of its stores, and tells the worst before that', () => {
  // A chosen store without a task counts as not published, so the product waits. With no stores
  // chosen, the waiting task b is left out, and success needs links on all tasks that remain.
  const cases: [wanted: TaskPhase, row: ProductTaskRow][] = [
    ['success', product(['a', 'b'], task('a', DONE), task('b', DONE))],
    ['waiting', product(['a', 'b'], task('a', DONE), task('b'))],
    ['waiting', product(['a', 'b'], task('a', DONE))],
    ['failed', product(['a', 'b'], task('a', DONE), task('b', { status: '发布失败' }))],
    ['running', product(['a', 'run'], task('a', { status: '发布失败' }), task('run'))],
    // A store that was not chosen doesn't count.
    ['success', product(['a'], task('a', DONE), task('b', { status: '发布失败' }))],
    // Nobody knows which stores it is for.
    ['waiting', product([], task('a', DONE), task('b'))],
    ['success', product([], links(link('已发布', { product_id: '1' })), task('b'))],
  ];
  const liveStatus = { 'r:run': live({ state: '运行中', execution_live: true }) };
  for (const [index, [wanted, row]] of cases.entries())
    assert.equal(taskRowStatus(row, liveStatus), wanted, `case ${index}`);
});
