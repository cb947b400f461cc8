import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DesktopActionMessage } from '../contract/commander.ts';
import { createDesktop } from './commander-desktop.ts';

type Answer = (payload: unknown) => unknown;

/** A desktop whose commands have fixed answers. It lists all commands, reports and messages. */
function desktopWith(answers: Record<string, Answer>) {
  const calls: [name: string, ...unknown[]][] = [];
  const answer = async (name: string, payload: unknown) => {
    calls.push(payload === undefined ? [name] : [name, payload]);
    return answers[name]?.(payload);
  };
  const desktop = createDesktop({
    invoke: answer as never,
    send: message => void calls.push(['notice', message.type, message.stage, message.message]),
    requestUI: request => answer('screens', request),
    version: '1.0.0',
  });
  const run = (action: string, more: Partial<DesktopActionMessage> = {}) =>
    desktop({ type: 'commander.desktop_action', token: 't1', task_id: 'p1', action, ...more });
  return { run, calls };
}

const fails = (message: string) => (): never => {
  throw new Error(message);
};

test('a step is carried out by its command or by the page, and the sidecar gets the result', async () => {
  const { run, calls } = desktopWith({ 'app.info': () => ({ name: 'Vendara' }), screens: () => 'opened' });
  await run('app.info');
  await run('page.open', { args: { page: 'tasks' } });
  assert.deepEqual(calls, [
    ['app.info', {}],
    ['commander.desktop_result', { token: 't1', result: { name: 'Vendara' } }],
    [
      'screens',
      {
        type: 'commander.ui_request',
        token: 't1',
        task_id: 'p1',
        action: 'page.open',
        args: { page: 'tasks' },
      },
    ],
    ['commander.desktop_result', { token: 't1', result: 'opened' }],
  ]);
});

test('unknown steps and steps that are already being carried out are ignored', async () => {
  const screens = Promise.withResolvers<string>();
  const { run, calls } = desktopWith({ screens: () => screens.promise });
  await run('tasks.run');
  await run('constructor');
  await run('app.info', { token: '' });
  assert.equal(calls.length, 0);

  const first = run('page.open');
  await run('page.open');
  screens.resolve('opened');
  await first;
  assert.deepEqual(
    calls.map(([name]) => name),
    ['screens', 'commander.desktop_result'],
  );
  await run('page.open');
  assert.equal(calls.length, 4);
});

test('the sidecar and the seller get the error of a failed step, and nothing is installed', async t => {
  const downloaded = () => ({ phase: 'downloaded', version: '1.1.0' });
  const cases: [action: string, answers: Record<string, Answer>, message: string][] = [
    ['settings.credentials', { screens: fails('软件窗口不可用') }, '软件窗口不可用'],
    [
      'updates.install',
      { 'updates.status': () => ({ phase: 'available', version: '1.1.0' }) },
      '更新尚未下载完成',
    ],
    ['updates.install', { 'updates.status': downloaded, 'commander.get': fails('记录不存在') }, '记录不存在'],
  ];
  for (const [action, answers, message] of cases) {
    await t.test(message, async () => {
      const { run, calls } = desktopWith(answers);
      await run(action);
      assert.deepEqual(calls.slice(-2), [
        ['commander.desktop_result', { token: 't1', error: message }],
        ['notice', 'commander.notice', '任务指令器', message],
      ]);
      assert.ok(!calls.some(([name]) => name === 'updates.install'));
    });
  }

  const { run, calls } = desktopWith({ 'commander.desktop_result': fails('助手服务退出') });
  await run('app.info');
  assert.deepEqual(calls.at(-1), ['notice', 'commander.notice', '任务指令器', '助手服务退出']);
});

test('an update is installed only once the sidecar waits for it', async () => {
  const states = ['running', 'running', 'updating'];
  const { run, calls } = desktopWith({
    'updates.status': () => ({ phase: 'downloaded', version: '1.1.0' }),
    'commander.get': () => ({ state: states.shift() }),
  });
  await run('updates.install');
  const result = { install_requested: true, version: '1.1.0', previous_version: '1.0.0' };
  assert.deepEqual(calls, [
    ['updates.status'],
    ['commander.desktop_result', { token: 't1', result }],
    ...Array(3).fill(['commander.get', { id: 'p1' }]),
    ['updates.install'],
  ]);
});

test('a sidecar that never waits for the update is asked a hundred times', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { run, calls } = desktopWith({
    'updates.status': () => ({ phase: 'downloaded', version: '1.1.0' }),
    'commander.get': () => ({ state: 'running' }),
  });
  const given = run('updates.install');
  for (let look = 0; look < 100; look += 1) {
    await new Promise(setImmediate);
    t.mock.timers.tick(50);
  }
  await given;
  assert.equal(calls.filter(([name]) => name === 'commander.get').length, 100);
  assert.ok(!calls.some(([name]) => name === 'updates.install'));
  assert.match(String(calls.at(-1)), /更新未安装/);
});
