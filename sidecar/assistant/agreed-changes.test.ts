/*
 * Checks how jobs of the assistant replace each other, refuse late actions and survive a restart,
 * using two sidecar processes, one after the other, on the same data folder.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AssistantJob } from '../../contract/assistant.ts';
import { startSidecar, testRoot, writeScript } from '../test-process.ts';

test('a newer proposal takes the place of the last one, and nothing is left of a deleted job', async t => {
  const root = testRoot();
  // Steps of 60,000 ms keep the job at work while the test tries to cancel it and then ends the
  // sidecar.
  writeScript(root, { step_ms: 60_000 });
  const first = startSidecar(t, root);
  const { id: session_id } = await first.invoke('agent.sessions.create');
  for (const content of ['写入 清仓', '写入 元旦活动'])
    await first.invoke('agent.chat', { session_id, content, attachments: [] });
  const { jobs } = await first.invoke('agent.work.list', { session_id });
  assert.deepEqual(
    jobs.map(({ status, operations }) => [status, operations[0]?.state]),
    [
      ['待写入', '待写入'],
      ['已替代', '已替代'],
    ],
  );
  // The list starts with the newest: the first job comes from the second message, and the other is
  // the one it replaced.
  const [{ id, revision, digest }, replaced] = jobs as [AssistantJob, AssistantJob];
  await assert.rejects(first.invoke('agent.work.execute', { ...replaced }), { message: /已经开始或结束/ });
  const shown = { session_id, id, revision, digest };
  await first.invoke('agent.work.execute', shown);
  await assert.rejects(first.invoke('agent.work.cancel', shown), { message: /不能放弃/ });
  await first.end();

  // The first sidecar ended in the middle of the job. The new one finds it in the same folder and
  // must offer recovery, not take it for finished.
  const second = startSidecar(t, root);
  const broken = await second.invoke('agent.work.list', { session_id });
  assert.deepEqual([broken.jobs[0]?.context.recovery, broken.run?.status], [true, '待核验']);
  await second.invoke('agent.records', { action: 'delete', kind: 'job', id, session_id });
  assert.equal((await second.invoke('agent.work.list', { session_id })).run, null);
});
