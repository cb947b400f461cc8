/*
 * Runs the sidecar's host side against real child processes. `startSidecar` writes a small script
 * into a temporary folder, where `createSidecar` finds it as the development sidecar, and collects
 * the log lines and the posted messages for the assertions. The scripts read requests line by line
 * and answer, stay silent, write damaged output or exit, depending on the request's type or
 * payload. No process exists until the first `invoke`, and several tests rely on that. Where time
 * matters, a process is started first and the clock is mocked afterwards.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause, setImmediate } from 'node:timers/promises';
import { SIDECAR_OVER, type SidecarEvent } from '../../contract/events.ts';
import { createSidecar, type SidecarOptions } from './index.ts';

/** The first lines of every sidecar script in these tests. */
const FIRST_LINES = `
import { createInterface } from 'node:readline';
const say = message => process.stdout.write(JSON.stringify(message) + '\\n');
const answer = (request, result) => say({ request_id: request.request_id, ok: true, result });
const onRequest = handle => createInterface({ input: process.stdin }).on('line', line => handle(JSON.parse(line)));
`;

/** Starts a sidecar from a script, which calls \`onRequest\`. */
function startSidecar(t: TestContext, script: string, changes: Partial<SidecarOptions> = {}) {
  const root = mkdtempSync(join(tmpdir(), 'vendara-'));
  mkdirSync(join(root, 'sidecar'));
  // With `packaged: false`, `sidecarCommand` runs `sidecar/main.ts` below `program`. The new
  // folder has no built runtime, so Node.js itself is the interpreter unless `PYTHON_EXECUTABLE`
  // is set.
  writeFileSync(join(root, 'sidecar', 'main.ts'), FIRST_LINES + script);
  const lines: string[] = [];
  const posted: SidecarEvent[] = [];
  const sidecar = createSidecar({
    root,
    program: root,
    resources: root,
    packaged: false,
    machineId: () => 'machine',
    recoveryFaults: () => false,
    log: line => lines.push(line),
    post: event => posted.push(event),
    handlers: {
      'multi_link.image_request': async () => {},
      'multi_link.sku_preview_request': async () => {},
      'commander.desktop_action': async () => {},
    },
    ...changes,
  });
  // The child has to be gone before its folder is removed. `force` covers scripts that go on after
  // their input has ended, and `end` also reaches processes that were told to end earlier.
  t.after(async () => {
    await sidecar.end({ force: true });
    rmSync(root, { recursive: true, maxRetries: 5 });
  });
  /** The diagnostic records of this type in the log. */
  const records = (type: string) =>
    lines
      .filter(line => line.startsWith('sidecar-diagnostic '))
      .map(line => JSON.parse(line.slice('sidecar-diagnostic '.length)))
      .filter(record => record.type === type);
  return { sidecar, root, lines, posted, records };
}

test('each caller gets its own answer, in any order and of any size', async t => {
  // The script holds back its answers until it has three requests and then gives them in reverse,
  // so matching by order would fail. The answer to `nobody` belongs to no request and must be
  // dropped without harm to the others.
  const { sidecar } = startSidecar(
    t,
    `const waiting = [];
    onRequest(request => {
      if (waiting.push(request) < 3) return;
      say({ request_id: 'nobody', ok: true });
      for (const { request_id, payload } of waiting.reverse()) {
        if (payload.refuse) say({ request_id, ok: false, error: '资料版本冲突', code: 'revision_conflict' });
        else say({ request_id, ok: true, result: payload.text });
      }
    });`,
  );
  // In UTF-8 this is 900,000 bytes, three for each character. An answer of that size comes in
  // several chunks, which may split a character.
  const large = '图'.repeat(300_000);
  const answers = Promise.allSettled([
    sidecar.invoke('builder.save', { text: 'small' }),
    sidecar.invoke('builder.save', { refuse: true }),
    sidecar.invoke('builder.save', { text: large }),
  ]);
  // The process isn't up yet at this point, so all three are counted as waiting for the start, not
  // as sent.
  assert.equal(sidecar.openRequests(), 3);
  const [small, refused, big] = await answers;
  assert.deepEqual(small, { status: 'fulfilled', value: 'small' });
  assert.ok(refused.status === 'rejected');
  assert.equal(refused.reason.message, '资料版本冲突');
  assert.equal(refused.reason.code, 'revision_conflict');
  assert.ok(big.status === 'fulfilled' && big.value === large);
  assert.equal(sidecar.openRequests(), 0);
});

test('a damaged answer fails its request at once, with an unknown outcome', async t => {
  // `NaN` isn't JSON, so parsing fails. The nested arrays do parse, but are refused as too deep.
  // In both cases the request's id is picked out of the raw line, so the caller needn't wait for
  // the process to end.
  const { sidecar, posted } = startSidecar(
    t,
    `const deep = '['.repeat(200) + ']'.repeat(200);
    const results = ['{"price": NaN}', deep];
    onRequest(({ request_id }) => {
      console.log('{"type": "task.progress", "stage": ' + deep + '}');
      console.log('{"request_id": "' + request_id + '", "ok": true, "result": ' + results.shift() + '}');
    });`,
  );
  await assert.rejects(sidecar.invoke('builder.commit'), /结果未知/);
  await assert.rejects(sidecar.invoke('builder.commit'), /结果未知/);
  // The progress message is too deep as well. It has no request id, so it is dropped, and it must
  // not reach the page.
  assert.deepEqual(posted, []);
});

test('when a sidecar process ends, only its own requests fail, not those of the next one', async t => {
  const { sidecar, records } = startSidecar(
    t,
    `console.log('Welcome, token=s3cret');
    onRequest(request => {
      if (request.type === 'exit') process.exit(7);
      if (request.type === 'kill') process.kill(process.pid, 'SIGKILL');
      if (request.type === 'pid') answer(request, process.pid);
    });
    // Runs for a while after its input has ended.
    process.stdin.on('end', () => setTimeout(() => process.exit(0), 400));`,
  );
  const first = await sidecar.invoke('pid');
  // `hang` and `end` wait for the same start, and `hang` came first, so it is sent before the
  // input ends. The child then exits with code 0 after its 400 ms.
  const unanswered = assert.rejects(sidecar.invoke('hang'), { message: '助手服务退出(代码 0)' });
  const ended = sidecar.end();
  // `end` has already cleared the current run, though the first process is still running, so this
  // request starts a second one beside it.
  const second = await sidecar.invoke('pid');
  assert.notEqual(second, first);
  const newer = assert.rejects(sidecar.invoke('hang'), { message: '助手服务退出(代码 7)' });
  await Promise.all([unanswered, ended]);
  // The first process is over and took its own `hang` along. The one left is the `hang` of the
  // second process.
  assert.equal(sidecar.openRequests(), 1);
  // Code 7 fails both open requests of the second process: this one and the older `hang`.
  await assert.rejects(sidecar.invoke('exit'), { message: '助手服务退出(代码 7)' });
  await newer;

  // Windows doesn't tell that a process was killed. It has ended with code 1.
  const onWindows = process.platform === 'win32';
  const reason = onWindows ? '代码 1' : '信号 SIGKILL';
  await assert.rejects(sidecar.invoke('kill'), { message: `助手服务退出(${reason})` });
  await sidecar.end();
  // The first process, the one after `end`, and the one that `kill` needed after code 7. The last
  // `end` cancels the restart that the kill had scheduled, so no fourth start follows.
  assert.equal(records('start').length, 3);
  // The records are in the order of the ends: code 0, code 7, which is skipped here, and the
  // killed process.
  const [retired, , killed] = records('exit');
  assert.equal(retired.stdout, 'Welcome, token=[已隐藏]\n');
  assert.deepEqual(
    [killed.code, killed.exit_code_hex, killed.signal],
    onWindows ? [1, '0x00000001', null] : [null, '', 'SIGKILL'],
  );
});

test('an answer that was given just before the end still counts', async t => {
  const { sidecar } = startSidecar(
    t,
    `onRequest(request => {
      process.stdout.write(JSON.stringify({ request_id: request.request_id, ok: true, result: 'done' }));
      process.stdin.destroy();
    });`,
  );
  // The answer has no line break, so it can be taken as a line only once the output ends.
  // Destroying its input leaves the child nothing to wait for, and it exits right after the
  // answer.
  assert.equal(await sidecar.invoke('tasks.run'), 'done');
});

test('a program that keeps the streams of an ended sidecar open makes no request wait', async t => {
  const { sidecar, posted } = startSidecar(
    t,
    `import { spawn } from 'node:child_process';
    // On Windows, a program that isn't detached ends with the sidecar.
    const options = { stdio: 'inherit', detached: true };
    onRequest(() => {
      const { pid } = spawn(process.execPath, ['-e', 'setTimeout(() => {}, 60_000)'], options);
      process.stdout.write(JSON.stringify({ type: 'started', pid }) + '\\n', () => process.exit(4));
    });`,
  );
  // The spawned program inherits the output streams and holds them open for up to 60 seconds.
  // Waiting for them to close before failing the request would take as long.
  await assert.rejects(sidecar.invoke('open'), { message: '助手服务退出(代码 4)' });
  // Shows that the program was still running, since `process.kill` throws for a missing process,
  // and also ends it.
  assert.ok(process.kill(Number(posted[0]?.pid)));
});

test('a sidecar that ends within a long line is replaced by the next one', async t => {
  const { sidecar } = startSidecar(
    t,
    `onRequest(request => {
      if (request.type === 'ping') answer(request, 'pong');
      else process.stdout.write('{"request_id":"' + 'x'.repeat(1_000_000), () => process.exit(1));
    });`,
  );
  // The line breaks off inside the id, so no request can be matched with it. The request fails
  // through the exit alone.
  await assert.rejects(sidecar.invoke('break'), { message: '助手服务退出(代码 1)' });
  // The unfinished line must not be joined with the first line of the next process, or this answer
  // would be unreadable.
  assert.equal(await sidecar.invoke('ping'), 'pong');
});

test('a sidecar that closes its output is replaced by the next one', {
  skip:
    process.platform === 'win32' && 'on Windows, a program of Node.js can close its output only by ending',
}, async t => {
  const { sidecar } = startSidecar(
    t,
    `import { closeSync } from 'node:fs';
    onRequest(request => (request.type === 'ping' ? answer(request, 'pong') : closeSync(1)));`,
  );
  // The child could still read requests but never answer them. Code 0 shows that it ended by
  // itself and wasn't killed.
  await assert.rejects(sidecar.invoke('mute'), { message: '助手服务退出(代码 0)' });
  assert.equal(await sidecar.invoke('ping'), 'pong');
});

test('no secret of the error output reaches a file, even when it comes in two parts', async t => {
  // The pauses make the parts arrive separately, so both the name `api_key` and its value `abcdef`
  // are split. Hiding secrets in each part alone would miss them.
  const { sidecar, root, records } = startSidecar(
    t,
    `onRequest(async request => {
      for (const part of ['first line\\napi_k', 'ey=abc', 'def tail\\r\\n', 'x'.repeat(100_000), 'password=hidden\\nlast']) {
        process.stderr.write(part);
        await new Promise(resolve => setTimeout(resolve, 50));
      }
      answer(request, 'written');
    });`,
  );
  await sidecar.invoke('write');
  await sidecar.end();
  const errors = readFileSync(join(root, 'sidecar-error.log'), 'utf8');
  // The password follows the x's on the same line, so it goes with the part that is cut off at
  // `…`. The unfinished `last` is written too, with a line break added.
  assert.match(errors, /^first line\napi_key=\[已隐藏\] tail\r\nx+…\nlast\n$/);
  assert.ok(errors.length < 20_000);
  const [exit] = records('exit');
  // The parts have 16, 6, 10, 100,000 and 20 bytes. The count is of the raw output, before
  // anything is hidden or cut; the text kept in the record is limited to 8192 bytes.
  assert.equal(exit.stderr_bytes, 100_052);
  assert.equal(Buffer.byteLength(exit.stderr), 8192);
  // `def` is the second half of the split key, which would remain if only `abc` had been hidden.
  assert.doesNotMatch(JSON.stringify(exit), /def|hidden/);
});

test('messages go to the host or to the page, and a failure of the host to answer is logged', async t => {
  const handled: SidecarEvent[] = [];
  const { sidecar, lines, posted } = startSidecar(
    t,
    `onRequest(request => {
      say({ type: 'task.progress', stage: '上传' });
      say({ type: 'multi_link.image_request', token: 't1', payload: {} });
      say({ type: 'multi_link.sku_preview_request', token: 't2', payload: {} });
      say({ type: 'toString' });
      answer(request);
    });`,
    {
      handlers: {
        'multi_link.image_request': async () => {
          throw new Error('no channel');
        },
        'multi_link.sku_preview_request': async (message: SidecarEvent) => handled.push(message),
        'commander.desktop_action': async () => {},
      },
    },
  );
  // The child writes its answer after the four messages, so they have been received when this
  // resolves.
  await sidecar.invoke('go');
  // `toString` is a name that plain objects inherit. It must still go to the page, so the lookup
  // of host messages may consider own keys only.
  assert.deepEqual(posted, [{ type: 'task.progress', stage: '上传' }, { type: 'toString' }]);
  assert.deepEqual(handled, [{ type: 'multi_link.sku_preview_request', token: 't2', payload: {} }]);
  assert.ok(lines.includes('multi-link image response requires recovery no channel'));
});

test('a request fails when the sidecar cannot be started, and the next request tries again', async t => {
  // The interpreter is chosen when the sidecar is created, not at each start, so the variable can
  // be removed again right after the next line.
  process.env.PYTHON_EXECUTABLE = '/nowhere';
  const { sidecar, root, records } = startSidecar(t, '');
  delete process.env.PYTHON_EXECUTABLE;
  await assert.rejects(sidecar.invoke('stores.list'), { code: 'ENOENT' });
  await assert.rejects(sidecar.invoke('stores.list'), { code: 'ENOENT' });
  // Two records for two requests: a failed start isn't kept, or the second request would have got
  // the first one's error without a new attempt.
  assert.equal(records('spawnerror').length, 2);
  assert.deepEqual(
    [records('start')[0].metadata.exists, records('spawnerror')[0].errorcode],
    [false, 'ENOENT'],
  );
  assert.equal(existsSync(join(root, 'sidecar-error.log')), false);

  const unreadable = startSidecar(t, '', {
    machineId: () => Promise.reject(new Error('无法读取Windows机器标识')),
  });
  await assert.rejects(unreadable.sidecar.invoke('stores.list'), { message: '无法读取Windows机器标识' });

  let confirmed = false;
  // The check fails until `confirmed` is set. The same sidecar then starts, which shows that it is
  // called again before each start. The answer `1` is the value that the child finds in its
  // environment.
  const armed = startSidecar(
    t,
    'onRequest(request => answer(request, process.env.VENDARA_RECOVERY_FAULTS));',
    {
      recoveryFaults() {
        if (!confirmed) throw new Error('恢复验收无法开始');
        return true;
      },
    },
  );
  await assert.rejects(armed.sidecar.invoke('stores.list'), { message: '恢复验收无法开始' });
  confirmed = true;
  assert.equal(await armed.sidecar.invoke('stores.list'), '1');
});

test('a request without an answer counts as open work only for a limited time', async t => {
  const { sidecar } = startSidecar(t, "onRequest(request => request.type === 'ping' && answer(request));");
  // Gets the process running before the clock stops, so the requests below are sent at the mocked
  // time.
  await sidecar.invoke('ping');
  t.mock.timers.enable({ apis: ['Date'] });
  const unanswered = assert.rejects(sidecar.invoke('silence'), /退出/);
  // The child reads in order, so this answer shows that `silence` has been sent and counts as a
  // sent request, not a waiting one.
  await sidecar.invoke('ping');
  // A request counts when it was sent after now minus the limit. Sent at T, it is compared with T
  // − 1 here and counts; one millisecond later it is compared with T and no longer does.
  t.mock.timers.tick(59_999);
  assert.equal(sidecar.openRequests(60_000), 1);
  t.mock.timers.tick(1);
  const ping = sidecar.invoke('ping');
  // The new ping counts in both numbers, as it still waits for its turn to be sent. `silence` is
  // too old for the first number but counts without a limit.
  assert.deepEqual([sidecar.openRequests(60_000), sidecar.openRequests()], [1, 2]);
  await ping;
  assert.equal(sidecar.openRequests(60_000), 0);
  await sidecar.end();
  await unanswered;
});

test('a question is sent only to a running sidecar, and is no open work', async t => {
  const { sidecar, records } = startSidecar(
    t,
    "onRequest(request => request.type !== 'silence' && answer(request, request.type));",
  );
  // Nothing has been started yet, so the question gets undefined, and the next line checks that it
  // didn't start a process either.
  assert.equal(await sidecar.ask('tasks.status'), undefined);
  assert.equal(records('start').length, 0);
  await sidecar.invoke('system.ping');
  const unanswered = assert.rejects(sidecar.ask('silence'), /退出/);
  assert.equal(await sidecar.ask('tasks.status'), 'tasks.status');
  // `silence` is still unanswered, but questions are recorded as sent at minus infinity, which is
  // never later than the moment asked about, even without a limit.
  assert.equal(sidecar.openRequests(), 0);
  await sidecar.end();
  await unanswered;
});

test('a sidecar that does not end by itself is killed only with `force`', async t => {
  // The interval keeps the child alive after its input has ended, so it can't end by itself.
  const { sidecar } = startSidecar(
    t,
    `setInterval(() => {}, 1000);
    onRequest(request => answer(request, process.pid));`,
  );
  const child = Number(await sidecar.invoke('pid'));
  const gentle = sidecar.end();
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // The first `end` has already cleared the current run. This one still finds the process among
  // those that aren't over, and adds the time limit.
  const forced = sidecar.end({ force: true });
  // The time limit is set in a later step than the call. Without this pause, the clock could move
  // before the timer exists.
  await setImmediate();
  t.mock.timers.tick(4_999);
  // Signal 0 ends nothing. It only tests that the process exists, one millisecond before the
  // limit.
  assert.ok(process.kill(child, 0));
  t.mock.timers.tick(1);
  await Promise.all([gentle, forced]);
  assert.throws(() => process.kill(child, 0), { code: 'ESRCH' });

  // An update that can't be installed ends the sidecar like this, and then the program goes on.
  assert.notEqual(await sidecar.invoke('pid'), child);
  const closed = sidecar.close();
  // `close` refuses new requests from the moment it is called, while the old process is still
  // running.
  await assert.rejects(sidecar.invoke('pid'), /正在退出/);
  await setImmediate();
  t.mock.timers.tick(5_000);
  await closed;
});

test('a sidecar that ends unexpectedly is started again, one that was told to end is not', async t => {
  // Each start adds a dot to a file, so the length of the file is the number of starts, including
  // those that no request of the test caused.
  const { sidecar, root, posted } = startSidecar(
    t,
    `import { appendFileSync } from 'node:fs';
    appendFileSync('starts', '.');
    onRequest(request => (request.type === 'die' ? process.exit(3) : answer(request)));`,
  );
  const starts = () => readFileSync(join(root, 'starts'), 'utf8').length;
  await assert.rejects(sidecar.invoke('die'));
  // No request is made here. After the first unexpected end, the restart comes by itself after
  // 1000 × 2¹ = 2000 ms.
  while (starts() < 2) await pause(100);
  await sidecar.end();
  await pause(2500);
  assert.equal(starts(), 2);
  // One message for each process, whether it died or was told to end.
  assert.deepEqual(posted, Array(2).fill({ type: SIDECAR_OVER }));
});
