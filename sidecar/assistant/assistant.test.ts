/*
 * Drives the assistant from outside, through the commands of a started sidecar, and judges it by
 * its replies, the lines it emits and the files under its root. The tests take a fresh root and
 * most of them write a script there whose delays hold work open long enough to interrupt it. Where
 * a restart matters, the first sidecar is ended and a second one is started on the same root, so
 * that only stored state can carry over.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { AssistantJob, SessionWork } from '../../contract/assistant.ts';
import { startSidecar, testRoot, until, writeScript } from '../test-process.ts';

type Sidecar = ReturnType<typeof startSidecar>;

/**
 * The chat command returns no text itself. It settles only after the answer is stored, so the last
 * message of the history is that answer.
 */
async function say(sidecar: Sidecar, content: string, session_id: string) {
  await sidecar.invoke('agent.chat', { session_id, content, attachments: [] });
  const history = await sidecar.invoke('agent.history', { session_id, limit: 200 });
  return history.at(-1)?.content ?? '';
}

async function groups(sidecar: Sidecar) {
  return (await sidecar.invoke('stores.list')).map(({ local_group }) => local_group);
}

/**
 * Hands back the work itself instead of true, so the caller gets the very state that met the
 * condition.
 */
function workWhen(sidecar: Sidecar, session_id: string, isReached: (work: SessionWork) => boolean) {
  return until(async () => {
    const work = await sidecar.invoke('agent.work.list', { session_id });
    return isReached(work) && work;
  });
}

/**
 * Revision and digest tell which version the seller saw. A job is begun only when both still match
 * the stored one.
 */
const shown = ({ session_id, id, revision, digest }: AssistantJob) => ({ session_id, id, revision, digest });

test('values are written only after a yes, and after a broken-off write only those that are missing', async t => {
  const root = testRoot();
  // Slow enough that the sidecar can be ended between two values.
  writeScript(root, { step_ms: 200 });
  const first = startSidecar(t, root);
  const { id } = await first.invoke('agent.sessions.create');
  const before = await groups(first);
  assert.match(await say(first, '写入 元旦活动', id), /确认后才会写入/);
  const { jobs } = await first.invoke('agent.work.list', { session_id: id });
  // The proposal alone has changed no store.
  assert.deepEqual(await groups(first), before);
  assert.deepEqual(jobs[0]?.operations[0]?.before, { 分组: '家居' });

  // The seller changes a store before they agree: they have to see the new value first.
  await first.invoke('stores.group.set', { record_id: 'recstore01', group_name: '清仓' });
  // The value before the change is now another one, so the job moves from revision 1 to 2 and gets
  // a new digest. The pair that was read earlier no longer fits.
  await assert.rejects(first.invoke('agent.work.execute', shown(jobs[0] as AssistantJob)));
  const { jobs: renewed } = await first.invoke('agent.work.list', { session_id: id });
  assert.deepEqual(renewed[0]?.operations[0]?.before, { 分组: '清仓' });
  await first.invoke('agent.work.execute', shown(renewed[0] as AssistantJob));
  const written = ({ jobs }: SessionWork) =>
    jobs.flatMap(({ operations }) => operations).filter(({ state }) => state === '已完成').length;
  // With two of the six values written, the job is cut off in the middle and leaves some for the
  // second sidecar.
  await workWhen(first, id, work => written(work) > 1);
  await first.end();

  writeScript(root, { step_ms: 20 });
  const second = startSidecar(t, root);
  const broken = await second.invoke('agent.work.list', { session_id: id });
  // The start itself turns a job that was still being written into one in doubt. Nothing goes on
  // until the seller resumes it.
  assert.deepEqual([broken.jobs[0]?.status, broken.run?.status], ['待核验', '待核验']);
  // Values are written in the order of the list, so the one in doubt comes right after the written
  // ones: with 2 written, it is number 3.
  assert.ok(broken.run?.error.includes(`第 ${written(broken) + 1} 家店铺的结果未知`));
  // Meanwhile, the seller has decided otherwise for one store.
  await second.invoke('stores.group.set', { record_id: 'recstore06', group_name: '户外' });
  // Resuming names only the session and takes the job begun last there. The sixth store now holds
  // neither the old value nor the wanted one, which is why it gets skipped.
  await second.invoke('agent.resume', { session_id: id });
  // The job is already being written again, and a job in that state can't be begun a second time.
  await assert.rejects(second.invoke('agent.resume', { session_id: id }));
  const done = await workWhen(second, id, ({ run }) => run?.status === '已完成');
  assert.deepEqual(done.jobs[0]?.operations.at(-1)?.state, '已跳过');
  assert.deepEqual(await groups(second), [...Array(5).fill('元旦活动'), '户外']);
});

test('records under work are deleted only after a yes, and what was cleared does not come back', async t => {
  const root = testRoot();
  // The long answer is still under way when the deletions are asked for. The short step keeps the
  // wait after stopping at 2 × 50 = 100 ms.
  writeScript(root, { step_ms: 50, model_ms: 5000 });
  const sidecar = startSidecar(t, root);
  const { id } = await sidecar.invoke('agent.sessions.create');
  const photo = { name: '主图.PNG', data: Buffer.from('png').toString('base64') };
  // The expectation is attached before anything can stop the chat, so the rejection finds a
  // handler. It is awaited only after the clearing.
  const chat = assert.rejects(
    sidecar.invoke('agent.chat', { session_id: id, content: '你好', attachments: [photo] }),
    { message: '已停止' },
  );
  // An instruction is stored with its files before it is answered, so the photo can be seen while
  // the answer is still being spoken.
  const photoSent = await until(async () => {
    const [message] = await sidecar.invoke('agent.history', { session_id: id, limit: 200 });
    return message?.attachments?.[0];
  });
  assert.equal(photoSent.kind, 'image');
  assert.ok(existsSync(join(root, photoSent.src)));
  const session = { action: 'delete', kind: 'session', id } as const;
  // Without stop, the request only tells what is going on. The answer continues and the session
  // stays.
  const refused = await sidecar.invoke('agent.records', session);
  assert.deepEqual(refused, { running: true, message: '正在回答你的指令' });
  await sidecar.invoke('agent.records', { action: 'delete', kind: 'message', id: '..' });

  const clear = { action: 'clear', confirmed: true, stop: true } as const;
  assert.deepEqual(await sidecar.invoke('agent.records', clear), { pending: true });
  // The same request serves as the question. It gets no done while the removal is waiting, and
  // done once no work is left.
  await until(async () => (await sidecar.invoke('agent.records', clear)).done);
  await chat;
  assert.deepEqual(await sidecar.invoke('agent.sessions.list'), []);
  assert.deepEqual(await sidecar.invoke('commander.list'), []);
  // Nobody waits for the files to go.
  await until(async () => readdirSync(join(root, 'runtime/assistant')).length === 0);
  assert.ok(existsSync(join(root, 'runtime/app.db')), 'The id of a message leads nowhere else on the disk.');
  await sidecar.end();
  // The example of a task was deleted as well.
  assert.deepEqual(await startSidecar(t, root).invoke('commander.list'), []);
});

test('all work ends before everything is cleared, and then the program starts again', async t => {
  const root = testRoot();
  // An answer of a minute can't end by itself during the test, so only the stop can end it.
  writeScript(root, { step_ms: 100, model_ms: 60_000 });
  const first = startSidecar(t, root);
  const [task] = await first.invoke('commander.list');
  assert.ok(task);
  await first.invoke('commander.confirm', task);
  await first.invoke('commander.execute', task);
  const { id } = await first.invoke('agent.sessions.create');
  const chat = assert.rejects(say(first, '你好', id), { message: '已停止' });
  // Reads the emitted lines anew at each call, so the later count includes steps that came after
  // the clearing.
  const steps = () => first.unsolicited.filter(line => line.includes('commander.desktop_action'));
  const { token } = JSON.parse(steps()[0] ?? '{}');
  // A task and an answer are under way at once, and one request has to stop both.
  await first.invoke('agent.records', { action: 'clear', confirmed: true, stop: true });
  // The result of a step that was already handed out arrives after the stop. It is accepted, but
  // must not lead to a next step.
  const answer = await first.invoke('commander.desktop_result', { token, result: {} });
  assert.deepEqual(answer, { accepted: true });
  await chat;
  // The records go only after the delay of 2 × 100 ms, so the list is asked until it is empty.
  await until(async () => (await first.invoke('agent.sessions.list')).length === 0);
  assert.equal(steps().length, 1, 'No other step follows.');
  await first.end();
  assert.deepEqual(await startSidecar(t, root).invoke('agent.sessions.list'), []);
});

test('every sentence of the help leads to what it says', async t => {
  const sidecar = startSidecar(t, testRoot());
  const { id } = await sidecar.invoke('agent.sessions.create');
  const help = await say(sidecar, '你能做什么？请举几个例子。', id);
  // Takes only quoted text that a colon follows, which is how the help marks a sentence to say.
  // Quoted words inside an explanation are passed over.
  assert.deepEqual(help.match(/(?<=“)[^“”]+(?=”：)/g), [
    ...['写入 家居', 'ST04的分组改为宠物', '计划', '只改当前商品的标题'],
  ]);
  assert.match(await say(sidecar, '“写入 家居”', id), /已列出 3 家店铺/);
  // The order counts, because the sentences share one session: the second one replaces the open
  // proposal for 1 store that the first one made, and its answer has to say so.
  for (const [wish, answer] of [
    ['ST04的分组改为宠物', /已列出 1 家/],
    ['把毛球宠物用品店和st05的分组改为宠物', /已列出 2 家.*前一项没有确认，已经放弃：把 1 家/s],
    ['把所有店铺的分组改为宠物', /已列出 6 家/],
    ['把家居的分组改为宠物', /哪些店铺/],
    ['除了ST04，其他店铺的分组改为宠物', /哪些店铺/],
    ['ST01到ST04的分组改为清仓', /哪些店铺/],
    ['ST01的分组改为家居，ST02的分组改为厨房', /一次只能改成一个分组/],
    ['为什么ST04的分组改为家居', /哪些店铺/],
    ['写入 失败了怎么办', /加上引号/],
    ['ST04的分组改为“花鸟，鱼了”', /已列出 1 家/],
    ['ST04的分组改为会员专区', /已列出 1 家/],
    ['取消计划', /只听得懂/],
  ] as const)
    assert.match(await say(sidecar, wish, id), answer, wish);
  assert.match(await say(sidecar, '计划。', id), /已列出一个示例任务/);
  // One task is there from the start and “计划。” adds the second. The cancelling sentence before it
  // added none.
  assert.equal((await sidecar.invoke('commander.list')).length, 2);
  assert.match(await say(sidecar, '保鲜盒的标题太长了', id), /修改本款标题/);
  assert.match(await say(sidecar, '写入飞书', id), /只听得懂/);
});
