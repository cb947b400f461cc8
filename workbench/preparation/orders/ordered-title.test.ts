/*
 * Plays the ordering of titles from the seller's click to the stored draft, against a scripted
 * model. What matters is how often `builder.sop_titles` is sent, since each answer costs money.
 * Each test starts from a confirmed product, proposes titles, and then reads the stored order and
 * status back.
 */
import assert from 'node:assert/strict';
import { mkdirSync, renameSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { ProposedTitles } from './ordered-title.ts';
import { openFilledOrders } from './test-order.ts';

/** A product that is confirmed, so that titles can be ordered. */
async function openConfirmed(t: TestContext) {
  const product = await openFilledOrders(t);
  const { act } = product;
  await act('confirm');
  return { ...product, propose: () => act<ProposedTitles>('titles') };
}

test('titles are paid for once, and stay when the seller changes the product meanwhile', async t => {
  const { act, propose, read, script, sent } = await openConfirmed(t);
  // The answer takes 1000 ms, so after the pause of 300 ms both clicks wait on the same call and
  // the source changes in between.
  script({ model_ms: 1000 });
  const clicks = Promise.all([propose(), propose()]);
  await pause(300);
  await act('source', { table_id: 'tblSampleSpus', record_id: 'recSampleF' });
  assert.equal(sent('builder.sop_titles'), 0, 'no answer yet');
  const [one, other] = await clicks;
  assert.deepEqual(one, other);
  assert.equal(sent('builder.sop_titles'), 1);
  const { requests, status } = (await read()).preparation;
  const { state, candidates } = requests?.[one.request_id] ?? {};
  // The change made the order stale. Its titles are stored all the same, but the status stays that
  // of the changed product.
  assert.deepEqual([state, candidates?.titles, status], ['stale', one.titles, '待确认']);
});

test('titles that cannot be stored at first are not bought again', async t => {
  const { root, propose, read, script, sent } = await openConfirmed(t);
  const journal = join(root, 'runtime/sop-api/jobs.json.journal');
  script({ model_ms: 500 });
  const titles = propose();
  // The journal must work until the order is claimed. Only the storing of the answer is meant to
  // fail.
  while (!Object.values((await read()).preparation.requests ?? {})[0]?.producer) await pause(5);
  renameSync(journal, `${journal}.away`);
  // A folder in place of the journal makes the write fail. The answer then stays in
  // `titlesInWork`, where the next proposal finds it.
  mkdirSync(journal);
  await assert.rejects(titles);
  rmdirSync(journal);
  renameSync(`${journal}.away`, journal);
  assert.notDeepEqual((await propose()).titles, []);
  assert.equal(sent('builder.sop_titles'), 1);
});

test('a proposed title gets into the draft, and can be chosen again after an edit', async t => {
  const { act, propose, read, fill, script, sent } = await openConfirmed(t);
  script({ rules: [{ type: 'builder.sop_titles', do: 'error', message: '模型没有答复' }] });
  await assert.rejects(propose(), /模型没有答复/);
  // A failed call is forgotten, so the next proposal asks the model again and clears this status.
  assert.equal((await read()).preparation.status, '阻塞：生产失败');
  const { titles, request_id } = await propose();
  assert.equal((await read()).preparation.status, '准备中');
  const more = await propose();
  assert.equal(more.request_id, request_id);

  const [title = '', other = ''] = titles;
  await assert.rejects(act('title_select', { request_id, title: `${title} ` }), /不在候选标题中/);
  // The second choice replaces the receipt of the first. The third repeats the title and changes
  // nothing.
  for (const choice of [other, title, title]) {
    const { form, preparation } = await act('title_select', { request_id, title: choice });
    assert.deepEqual([form?.title, preparation.copy_skills?.title?.adopted?.value], [choice, choice]);
  }
  await act('confirm');
  // A second click changes nothing.
  await act('title_select', { request_id, title });
  assert.deepEqual((await propose()).titles, []);

  const asked = sent('builder.sop_titles');
  // A title typed by hand opens the order again, but its stored candidates are returned without
  // another call.
  await fill({ title: '另一个标题' });
  await act('confirm');
  const again = await propose();
  assert.ok(again.titles.includes(title));
  assert.equal(sent('builder.sop_titles'), asked);
  const { form } = await act('title_select', { request_id: again.request_id, title });
  assert.equal(form?.title, title);

  // The seller has typed another proposal, and then chooses it.
  await fill({ title: other });
  const { preparation } = await act('title_select', { request_id: again.request_id, title: other });
  assert.ok(!preparation.issues?.some(({ field }) => field === 'title'));
});
