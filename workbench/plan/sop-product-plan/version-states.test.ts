/*
 * Follows a version's record from draft to adoption and then checks which stored records are
 * trusted when they are read. Both tests build records with recordOf, where leaving out the
 * readiness gives a pending one that hasn't passed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  ExecutionReadyPlan,
  ExecutionState,
  ReadinessResult,
} from '../../../contract/products/plan-readiness.ts';
import { executionReadyPlan, readExecutionReadyPlan, transitionExecutionReady } from './version-states.ts';

const PASSED: ReadinessResult = {
  execution_ready: true,
  blocking_items: [],
  warnings: [],
  rule_evidence: {},
};

function recordOf(state: ExecutionState, readiness?: ReadinessResult): ExecutionReadyPlan {
  return executionReadyPlan({ planVersionId: 'job:plan:2', state, ...(readiness && { readiness }) });
}

test('a version is adopted only after a check that it has passed', () => {
  const checking = transitionExecutionReady(recordOf('draft'), 'ready_checking');
  assert.throws(() => transitionExecutionReady(recordOf('draft'), 'execution_ready', PASSED), /draft 转为/);
  assert.throws(() => transitionExecutionReady(checking, 'execution_ready'), /完整检查/);
  // The readiness of a record under check is still the pending one, so handing it back proves
  // nothing.
  assert.throws(() => transitionExecutionReady(checking, 'execution_ready', checking.readiness), /完整检查/);
  // The step itself is allowed from this state; it fails because the record carries no passed
  // readiness.
  assert.throws(
    () => transitionExecutionReady(recordOf('execution_ready'), 'adopted'),
    /只有通过完整 Readiness 的方案才能进入 adopted/,
  );

  const ready = transitionExecutionReady(checking, 'execution_ready', PASSED);
  const adopted = transitionExecutionReady(ready, 'adopted');
  // Adoption was given no readiness, so the one from the step before is carried along.
  assert.deepEqual(adopted, { ...checking, state: 'adopted', readiness: PASSED });
  assert.throws(() => transitionExecutionReady(adopted, 'draft'), /adopted 转为/);
});

test('only a record that fits the state of its plan is relied on', () => {
  const read = (state: '待审核方案' | '已采用方案', record?: ExecutionReadyPlan) =>
    readExecutionReadyPlan({ state, revision: 2, execution_ready_plan: record }, 'job');

  for (const record of [recordOf('draft'), recordOf('ready_checking'), recordOf('execution_ready', PASSED)])
    assert.deepEqual(read('待审核方案', record), record);
  const adopted = recordOf('adopted', PASSED);
  assert.deepEqual(read('已采用方案', adopted), adopted);

  // A passed adoption doesn't fit a plan that still awaits its review, so it is replaced by a
  // draft without a version id.
  for (const record of [undefined, recordOf('execution_ready'), adopted]) {
    const { state, plan_version_id } = read('待审核方案', record);
    assert.deepEqual([state, plan_version_id], ['draft', '']);
  }
  // The plan stays adopted, but its replacement says that no check is proven. The id is made from
  // the job and revision 2.
  for (const record of [undefined, recordOf('draft'), { ...adopted, plan_version_id: '' }]) {
    const { state, plan_version_id, readiness } = read('已采用方案', record);
    assert.deepEqual([state, plan_version_id], ['legacy_adopted', 'legacy:job:2']);
    assert.equal(readiness.execution_ready, false);
  }
});
