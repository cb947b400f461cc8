/*
 * Checks through commands that a product keeps its latest valid name, and that a stop reaches only
 * the plan with the given id.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PlanOrder } from '../../contract/products/plan-proposal.ts';
import { withDraft } from '../drafts/test-draft.ts';
import { writeScript } from '../test-process.ts';

test('products are remembered, and the model stops only for the plan that the seller means', async t => {
  const { root, sidecar, id, draft } = await withDraft(t);
  // The epoch is read before anything is remembered. The calls below pass none, this one and a
  // wrong one, and only the wrong one leaves the name as it was.
  const { epoch } = await sidecar.invoke('agent.records', { action: 'list' });
  const remember = (name: string, epoch?: string) =>
    sidecar.invoke('agent.records', { action: 'reference', id: 'job1', name, epoch });
  await remember('保鲜盒');
  await remember('玻璃保鲜盒', epoch);
  await remember('清空之前的名称', 'earlier');
  const { items } = await sidecar.invoke('agent.records', { action: 'list' });
  assert.deepEqual(items, [{ id: 'job1', name: '玻璃保鲜盒' }]);

  // The plan can't finish by itself in this time, so its rejection must come from the stop.
  writeScript(root, { model_ms: 60_000 });
  const context = { name: '保鲜盒', facts: [], skus: [], attachments: [] };
  const order = { id, revision: draft.revision, content: '', scope: 'full', context } as never as PlanOrder;
  const plan = assert.rejects(sidecar.invoke('builder.sop_plan', order), { message: '已停止' });
  const stop = (id: string) => sidecar.invoke('agent.records', { action: 'stop', id });
  // Another id stops nothing, and the plan goes on.
  assert.deepEqual(await stop('b9999'), { stopped: false });
  assert.deepEqual(await stop(id), { stopped: true });
  await plan;
  // Once the plan has ended, its id has nothing left to stop.
  assert.deepEqual(await stop(id), { stopped: false });
});
