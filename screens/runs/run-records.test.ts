/*
 * Checks the run records against a stubbed `invoke` that queues its requests, so that each test
 * decides when and in which order they are answered. A test starts a method without awaiting it,
 * takes the request with `next()`, then awaits `answer` or `fail` before it looks at the state.
 * This makes overlapping reads repeatable: a late answer is simply one that the test gives last.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RunFilter, RunRecord } from '../../contract/runs.ts';
import { createRunRecords } from './run-records.ts';

/**
 * Holds just the fields that the tests look at; the cast covers the others.
 */
const run = (number: number, more: Partial<RunRecord> = {}) =>
  ({ id: `r${number}`, store: 'ST01', status: '已发布', ...more }) as RunRecord;
/** Newest first. */
const runs = (newest: number, oldest: number) =>
  Array.from({ length: newest - oldest + 1 }, (_, index) => run(newest - index));

interface Request {
  type: string;
  payload: RunFilter & { id?: string };
  answer(result: unknown): Promise<void>;
  fail(message: string): Promise<void>;
}

/** Records whose requests the test answers when it likes. */
function openRecords() {
  // In the order in which they were made; `next` takes them from the front.
  const requests: Request[] = [];
  // Gets only what is reported to the seller. A failed refresh goes into `refreshError` instead
  // and must not turn up here.
  const failures: string[] = [];
  let changes = 0;
  const invoke = (type: string, payload: Request['payload']) => {
    const { promise, resolve, reject } = Promise.withResolvers();
    // `setImmediate` fires after the pending promise steps have run, so the records have dealt
    // with the answer, and may have sent a follow-up request, when the test goes on.
    const settled = () => new Promise<void>(done => setImmediate(done));
    requests.push({
      type,
      payload,
      answer: result => {
        resolve(result);
        return settled();
      },
      fail: message => {
        reject(new Error(message));
        return settled();
      },
    });
    return promise;
  };
  // Replaced on each opening, so every test has a queue of its own.
  Object.assign(window, { listingApp: { invoke } });
  const records = createRunRecords(failure => failures.push((failure as Error).message));
  records.subscribe(() => {
    changes += 1;
  });
  // Also fails when a method returned early without asking for anything.
  const next = () => {
    const request = requests.shift();
    assert.ok(request, 'nothing was asked');
    return request;
  };
  return {
    records,
    failures,
    next,
    changes: () => changes,
    ids: () => records.state().rows?.map(({ id }) => id),
    // The request must go out within the call of `load` itself, as `next` looks for it at once.
    // The default filter is a new object, so this counts as a search by the seller.
    async show(rows: RunRecord[], filter = {}) {
      void records.load(filter);
      await next().answer(rows);
    },
  };
}

test('more pages follow as long as a page is full, and a refresh reads all that is shown', async () => {
  const { records, next, show, ids } = openRecords();
  // 99 rows are one short of a page, so no more are expected. The 100 rows of the next search fill
  // one.
  await show(runs(99, 1));
  assert.equal(records.state().hasMore, false);
  await show(runs(300, 201), { store: 'ST01' });
  assert.equal(records.state().hasMore, true);

  void records.loadMore();
  const more = next();
  // The offset is the number of rows on screen. The answer repeats r201, which is dropped by its
  // id: 100 rows and 99 new ones make 199.
  assert.deepEqual(more.payload, { store: 'ST01', limit: 100, offset: 100 });
  // A new run has pushed the last row on screen onto this page.
  await more.answer(runs(201, 102));
  assert.deepEqual(
    ids(),
    runs(300, 102).map(({ id }) => id),
  );

  void records.refresh();
  const refresh = next();
  // All 199 rows are read at once rather than one page. The answer no longer holds r102, the last
  // row so far, so there is still more to read until an empty page comes.
  assert.deepEqual(refresh.payload, { store: 'ST01', limit: 199, offset: 0 });
  await refresh.answer(runs(301, 103));
  void records.loadMore();
  await next().answer([]);
  assert.equal(records.state().hasMore, false);
  assert.equal(ids()?.length, 199);
});

test('a refresh that brings nothing new changes nothing, and a new run only itself', async () => {
  const { records, next, show, changes } = openRecords();
  await show(runs(3, 1));
  const before = records.state();
  const seen = changes();
  void records.refresh();
  await next().answer(runs(3, 1));
  // Equal rows keep the old array, so the subscribers aren't called.
  assert.equal(changes(), seen);

  void records.refresh();
  await next().answer([run(4), run(3), run(2, { status: '发布失败' }), run(1)]);
  const rows = records.state().rows ?? [];
  // `includes` compares by identity: r4 is new and r2 has another status, while r3 and r1 are
  // still the same objects.
  assert.deepEqual(
    rows.map(row => before.rows?.includes(row)),
    [false, true, false, true],
  );
});

test('runs that newer ones push off a full list can be read again', async () => {
  const { records, next, show } = openRecords();
  await show(runs(99, 1));
  // Both answers have 100 rows, the limit of the refresh. The first still ends with r1, the last
  // row shown before; the second has lost it, so it must be within reach again.
  for (const [newest, oldest, hasMore] of [
    [100, 1, false],
    [101, 2, true],
  ] as const) {
    void records.refresh();
    await next().answer(runs(newest, oldest));
    assert.equal(records.state().hasMore, hasMore);
  }
});

test('a refresh that a read of the seller has overtaken is dropped', async () => {
  const { records, next, show, ids } = openRecords();
  await show(runs(200, 101));
  // The second round starts with the 50 rows of the first. Its page repeats all of them, so the
  // list stays as it is, and the late refresh must not bring back r200 to r101.
  for (const read of [() => records.load({ status: '待确认' }), () => records.loadMore()]) {
    void records.refresh();
    const late = next();
    void read();
    await next().answer(runs(50, 1));
    const shown = ids();
    await late.answer(runs(200, 101));
    assert.deepEqual(ids(), shown);
  }
  // Loading more keeps the filter of the search before it.
  assert.deepEqual(records.state().appliedFilter, { status: '待确认' });
});

test('runs that begin while the next page is read leave no gap', async () => {
  const { records, next, show, ids } = openRecords();
  await show(runs(200, 101));
  void records.refresh();
  const refresh = next();
  void records.loadMore();
  const more = next();
  // This answer is overtaken and dropped. The page is then joined to the rows from which its
  // offset was counted, r200 to r101, so r100 follows directly.
  await refresh.answer(runs(205, 106));
  await more.answer(runs(100, 51));
  assert.deepEqual(
    ids(),
    runs(200, 51).map(({ id }) => id),
  );
});

test('failures leave what is shown; those of a refresh stay quiet until the next success', async () => {
  const { records, next, show, failures, ids } = openRecords();
  await show(runs(2, 1));
  void records.load({ store: 'ST09' });
  await next().fail('读取失败');
  void records.exportTable();
  const request = next();
  // The failed search for ST09 was never applied, so the export still uses the empty filter of the
  // rows on screen.
  assert.deepEqual([request.type, request.payload], ['runs.export', {}]);
  await request.fail('磁盘已满');
  void records.openDetail(run(9));
  await next().answer(null);
  // With the detail left open, each refresh below would ask for that record as well.
  records.closeDetail();
  assert.deepEqual(failures, ['读取失败', '磁盘已满', '运行记录不存在']);
  const { reading, exporting, appliedFilter } = records.state();
  assert.deepEqual([reading, exporting, appliedFilter, ids()], [false, false, {}, ['r2', 'r1']]);

  void records.refresh();
  // An error without a message gets the general text; one with a message is translated.
  await next().fail('');
  assert.equal(records.state().refreshError, '运行记录读取失败');
  void records.refresh();
  await next().fail('助手服务退出(代码 3)');
  assert.doesNotMatch(records.state().refreshError, /未知/);
  void records.refresh();
  await next().answer(runs(2, 1));
  assert.equal(records.state().refreshError, '');
  // The two failed refreshes have added nothing to the three reports.
  assert.equal(failures.length, 3);
});

test('a search that failed says so until it succeeds, however often the old rows are refreshed', async () => {
  const { records, next, show, ids } = openRecords();
  await show(runs(2, 1));
  void records.load({ store: 'ST09' });
  await next().fail('读取失败');
  void records.refresh();
  // The refresh succeeds, but clears only its own error; the failed search stays on show.
  await next().answer(runs(3, 1));
  const { failed } = records.state();
  assert.match(`${failed?.title} ${failed?.reason}`, /查询没有成功.*读取失败/);
  // The retry remembers the filter of the search that failed, not the one applied to the rows.
  void failed?.retry();
  const again = next();
  assert.equal(again.payload.store, 'ST09');
  await again.answer(runs(1, 1));
  assert.deepEqual([records.state().failed, ids()], [null, ['r1']]);
});

test('a newer search does not wait for an older one, whose answer then changes nothing', async () => {
  const { records, next, failures, ids } = openRecords();
  // A late failure must be as quiet as a late answer: neither is shown or reported.
  for (const late of ['answer', 'fail'] as const) {
    void records.load({ store: 'ST01' });
    const slow = next();
    void records.load({ store: 'ST02' });
    await next().answer(runs(2, 2));
    await (late === 'fail' ? slow.fail('太迟') : slow.answer(runs(1, 1)));
    assert.deepEqual([ids(), records.state().reading, failures], [['r2'], false, []]);
  }
});

test('the open detail follows its record until it is closed', async () => {
  const { records, next, show } = openRecords();
  await show(runs(2, 1));
  void records.openDetail(run(1));
  // The detail opens with the row from the list, before the record has been read.
  assert.equal(records.state().detail?.id, 'r1');
  const slow = next();
  void records.openDetail(run(2));
  await next().answer(run(2));
  // By now the detail is r2, so the answer for r1 no longer fits and is ignored.
  await slow.answer(run(1));
  assert.equal(records.state().detail?.id, 'r2');

  // A refresh asks for the detail only once the rows have arrived, so its two requests are taken
  // one after the other.
  const refreshDetail = async () => {
    void records.refresh();
    await next().answer(runs(2, 1));
    return next();
  };
  await (await refreshDetail()).answer(run(2, { status: '待确认' }));
  assert.equal(records.state().detail?.status, '待确认');
  const late = await refreshDetail();
  records.closeDetail();
  // An answer for a detail that was closed meanwhile must not open it again.
  await late.answer(run(2));
  assert.equal(records.state().detail, null);
});

test('an export stays on show until the seller reads anew; after the end nothing changes', async () => {
  const { records, next, show, failures } = openRecords();
  await show(runs(2, 1), { status: '已发布' });
  void records.exportTable();
  const request = next();
  assert.deepEqual(request.payload, { status: '已发布' });
  await request.answer({ count: 2, path: '/a.csv' });
  void records.refresh();
  await next().answer(runs(3, 1));
  // A refresh runs without the seller and leaves the notice alone; the search after it removes it.
  assert.equal(records.state().exported?.count, 2);
  await show(runs(3, 1));
  assert.equal(records.state().exported, null);

  void records.load({});
  // Ended while a read is open: its failure is not reported, and the three rows stay.
  records.end();
  await next().fail('太迟');
  assert.deepEqual([failures, records.state().rows?.length], [[], 3]);
});
