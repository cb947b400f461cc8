/*
 * Feeds single events to `nextStatus` and compares the three values that the screens show. The
 * tables pair an event with the expected stage, message and progress.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SidecarEvent } from '../../contract/events.ts';
import { IDLE_STATUS, nextStatus } from './running-step.ts';

/**
 * Differs from the idle status in all three values, so a status that was kept can't be mistaken
 * for one that was reset.
 */
const RUNNING = nextStatus(IDLE_STATUS, { stage: '上传图片', message: '第 2 张', progress: 45 });
/**
 * Picks out three fields, because the new status also carries the event's other fields, such as
 * `execution_live`.
 */
const shown = (event: SidecarEvent) => {
  const { stage, message, progress } = nextStatus(RUNNING, event);
  return [stage, message, progress];
};

test('the status is the last running step', () => {
  const running = ['上传图片', '第 2 张', 45];
  const idle = ['空闲', '等待任务', 0];
  for (const [event, expected] of [
    [{ message: '准备中' }, ['', '准备中', 0]],
    [{ stage: '发布成功' }, idle],
    [{ stage: '发布成功', execution_live: true }, ['发布成功', '', 0]],
    [{ stage: '', state: '失败' }, idle],
    [{ stage: '填写资料', state: '失败' }, ['填写资料', '', 0]],
    [{ stage: '填写资料', state: '已暂停', execution_live: true }, ['已暂停', '', 0]],
    [{ type: 'agent.delta', message: '好的' }, running],
    [{ type: 'sourcing1688.status', state: 'running' }, running],
  ] as const)
    assert.deepEqual(shown(event), expected, JSON.stringify(event));
});

// 100 / 3 is rounded to 33, 250 is cut to 100 and 'x' becomes 0. A message that is an object makes
// the whole event count as no progress, so the old status stays.
test('whatever an event holds, the screens get texts they can show and a number from 0 to 100', () => {
  for (const [event, expected] of [
    [{ state: 'uploading', message: null, progress: 100 / 3 }, ['上传中', '', 33]],
    [{ stage: '登录', message: 'token=abc', progress: 250 }, ['登录', 'token=[已隐藏]', 100]],
    [{ stage: '登录', progress: 'x' }, ['登录', '', 0]],
    [{ stage: '登录', message: { text: 'x' } }, ['上传图片', '第 2 张', 45]],
  ] as const)
    assert.deepEqual(shown(event), expected, JSON.stringify(event));
});
