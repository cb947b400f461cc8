/*
 * Runs single events against a running step and checks which status follows.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { IDLE_STATUS, nextStatus } from './status.ts';

test('the status is the last running step', () => {
  const running = { type: 'task.progress', stage: '上传图片', message: '第 2 张', progress: 45 };
  // The stage is judged before the state: 失败 as state ends the step only when the stage is empty.
  // A live execution overrides even a finished stage.
  for (const [event, expected] of [
    [running, 'taken'],
    [{ type: 'task.progress', message: '准备中' }, 'taken'],
    [{ type: 'task.progress', stage: '发布成功' }, 'idle'],
    [{ type: 'task.progress', stage: '发布成功', execution_live: true }, 'taken'],
    [{ type: 'task.progress', stage: '', state: '失败' }, 'idle'],
    [{ type: 'task.progress', stage: '填写资料', state: '失败' }, 'taken'],
    [{ type: 'agent.delta', message: '好的' }, 'ignored'],
    [{ type: 'sourcing1688.status', state: 'running' }, 'ignored'],
  ] as const) {
    const status = nextStatus(running, event);
    // Comparing by identity works because nextStatus returns the idle constant, the event or the
    // old status itself, never a copy.
    const outcome = status === IDLE_STATUS ? 'idle' : status === event ? 'taken' : 'ignored';
    assert.equal(outcome, expected, JSON.stringify(event));
  }
});
