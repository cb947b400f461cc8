/*
 * Runs the update commands against a fake client whose check and download answer at once through
 * the same event emitter that a real client would use. The helper collects the emitted states and
 * the noted client calls, and the tests compare both with what is expected. They cover the normal
 * order of phases, refused and failing commands, overlapping commands, the repeat without a proxy,
 * and an installer that fails.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { PROXY_ERROR_TEXT } from '../../contract/recognized-messages.ts';
import type { UpdatePhase, UpdateState } from '../../contract/updates.ts';
import type { UpdateClient, UpdateReports } from '../../platform/update-client/index.ts';
import { createUpdates } from './update-steps.ts';

const INFO = { version: '1.2.0', notes: [{ note: '更快' }, { note: '更稳' }] };
const PROXY_DOWN = Object.assign(new Error('请检查网络'), { detail: 'net::ERR_PROXY_CONNECTION_FAILED' });

/** An updater with a client that always finds an update. A test can change parts of the client. */
function open(changes: Partial<UpdateClient> = {}, beforeInstall = async () => {}) {
  const calls: string[] = [];
  const reports = new EventEmitter<UpdateReports>();
  const client: UpdateClient = {
    reports,
    log() {},
    async check() {
      calls.push('check');
      reports.emit('available', INFO);
    },
    async download() {
      reports.emit('progress', 41.6);
      reports.emit('downloaded', INFO);
    },
    async quitAndInstall() {
      calls.push('install');
    },
    session: { useDirect: () => calls.push('direct') },
    ...changes,
  };
  const states: UpdateState[] = [];
  const updates = createUpdates(client, beforeInstall, state => states.push(state));
  const run = async (...names: string[]) => {
    // One after the other, because a command is refused while another is still running.
    for (const name of names) await updates.invoke(`updates.${name}`);
  };
  const phases = () => states.map(({ phase, percent }) => `${phase} ${percent}`);
  return { updates, reports, calls, states, run, phases };
}

test('an update passes through its phases, and a downloaded update is not checked again', async () => {
  const { updates, run, calls, phases } = open();
  // The second check returns early in the phase 'downloaded', so the client sees only one. It
  // emits no state either.
  await run('check', 'download', 'check');
  assert.deepEqual(await updates.invoke('updates.status'), {
    phase: 'downloaded',
    version: '1.2.0',
    notes: '更快\n更稳',
    percent: 100,
    error: '',
  });
  await run('install');
  assert.deepEqual(calls, ['check', 'install']);
  // The first 'downloading 0' comes from the command itself. The reported 41.6 is then rounded to
  // 42, and the installation keeps the 100 of the finished download.
  assert.deepEqual(phases(), [
    'checking 0',
    'available 0',
    'downloading 0',
    'downloading 42',
    'downloaded 100',
    'installing 100',
  ]);
});

test('a failed command gives its reason, and only a finished download is kept', async () => {
  // Serves as the step before the installation in each row, and in the third row also as the
  // client's check. Only the last row gets as far as that step: the phase is still 'downloaded'
  // then, so the download is kept and the error text stays empty.
  const fail = async () => assert.fail('失败');
  const attempts: [string[], Partial<UpdateClient>, RegExp, UpdatePhase][] = [
    [['download'], {}, /请先检查更新/, 'error'],
    [['check', 'install'], {}, /^请先完成更新下载$/, 'error'],
    [['check'], { check: fail }, /失败/, 'error'],
    [['check', 'download', 'install'], {}, /失败/, 'downloaded'],
  ];
  for (const [names, changes, message, phase] of attempts) {
    const { updates, run } = open(changes, fail);
    await assert.rejects(run(...names), { message });
    const state = await updates.invoke('updates.status');
    assert.equal(state.phase, phase);
    assert.equal(phase === 'error' ? message.test(state.error) : state.error === '', true, state.error);
  }
});

test('one command runs at a time, but the state can always be read', async () => {
  // Holds the first check open until the test resolves it, so the second command surely arrives
  // while the first is running.
  const checked = Promise.withResolvers<void>();
  const { updates, states } = open({ check: () => checked.promise });
  const first = updates.invoke('updates.check');
  await assert.rejects(updates.invoke('updates.check'), /正在处理更新/);
  assert.equal((await updates.invoke('updates.status')).phase, 'checking');
  checked.resolve();
  await first;
  // The one state is 'checking'. The refused command emitted nothing and didn't turn the running
  // check into an error.
  assert.equal(states.length, 1);
});

test('when the proxy cannot be reached, the step is repeated without it and shows no error', async () => {
  // The number of attempts that still fail. With 1, the first attempt throws and the repeat
  // succeeds; with 2, both throw.
  let failures = 1;
  const check = async () => {
    if (failures-- > 0) throw PROXY_DOWN;
    reports.emit('available', INFO);
  };
  const { reports, calls, phases, run, states } = open({ check });
  await run('check');
  assert.deepEqual(calls, ['direct']);
  // The second 'checking 0' is emitted just before the repeat. No error state appears in between.
  assert.deepEqual(phases(), ['checking 0', 'checking 0', 'available 0']);

  failures = 2;
  await assert.rejects(run('check'), { message: PROXY_ERROR_TEXT, cause: PROXY_DOWN });
  assert.equal(states.at(-1)?.error, PROXY_ERROR_TEXT);

  // Without a session, the switch to a direct connection throws before the step is repeated. The
  // user still gets the proxy text, with the real reason as its cause.
  const stuck = open({ check, session: undefined });
  failures = 1;
  await assert.rejects(stuck.run('check'), { cause: new Error('更新网络会话不支持切换直连') });
});

// Here the phase is already 'installing' when the failure comes, so the download isn't kept as it
// is when the preparation fails.
test('an installer that does not start sets the state to an error', async () => {
  const { run, states } = open({ quitAndInstall: () => Promise.reject(new Error('拒绝访问')) });
  await run('check', 'download');
  await assert.rejects(run('install'), /拒绝访问/);
  assert.deepEqual([states.at(-1)?.phase, states.at(-1)?.error], ['error', '拒绝访问']);
});
