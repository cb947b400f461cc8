/*
 * Runs the sidecar as a real process and checks how it behaves at its edges: broken or deeply
 * nested input, a blocked log, a full disk, a damaged database and a host that dies. Each test
 * makes its own root folder, starts a process over it and talks to it in lines of JSON. Commands
 * sent with `invoke` get their answers as promises, while lines that belong to no such command are
 * collected in `unsolicited`. What a command left behind is checked in the files under the root,
 * or by asking a process.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { DISK_FULL } from '../contract/recognized-messages.ts';
import type { Rule } from './protocol/script.ts';
import { startSidecar, testRoot, writeIn, writeScript } from './test-process.ts';

test('lines of any size are answered, and a broken line stops none of the others', async t => {
  const root = testRoot();
  const sidecar = startSidecar(t, root);
  const first = sidecar.invoke('system.ping');
  // Neither line carries an id to answer to: the first can't be parsed, the second has no
  // request_id. They are reported on stderr instead.
  sidecar.write('not JSON\n{"type":"system.ping"}\n');
  // Every plain object inherits a property of this name, so a careless lookup in a table of
  // commands would find a function here.
  const unknown = sidecar.invoke('constructor' as 'system.ping');
  // In UTF-8 this is 900,000 bytes, far more than one chunk of a pipe. The line has to be put
  // together from many chunks, and a chunk can end in the middle of a character.
  const feishu_app_id = '厨'.repeat(300_000);
  const saved = sidecar.invoke('settings.save', {
    feishu_app_id,
    feishu_base_url: 'https://x.feishu.cn/base/x?access_token=abcdef',
    feishu_app_secret: 'open sesame',
  });

  await first;
  await assert.rejects(unknown, { message: '不支持的命令：constructor', code: 'unknown_command' });
  await saved;
  assert.equal((await sidecar.invoke('settings.get')).feishu_app_id, feishu_app_id);
  assert.match(sidecar.errors(), /not JSON[\s\S]*no request_id/);
  assert.equal(await sidecar.end(), 0);

  const log = readFileSync(join(root, 'runtime/logs/sidecar-requests.jsonl'), 'utf8').trim().split('\n');
  const entries = log.map(line => JSON.parse(line));
  // The two broken lines leave no entry, while the unknown command leaves one that failed.
  assert.deepEqual(
    entries.map(({ type, ok }) => [type, ok]),
    [
      ['system.ping', true],
      ['constructor', false],
      ['settings.save', true],
      ['settings.get', true],
    ],
  );
  // Long texts are cut to 200 characters, and secrets are hidden, even one inside an address.
  assert.deepEqual(entries[2].payload, {
    feishu_app_id: `${'厨'.repeat(200)}…`,
    feishu_base_url: 'https://x.feishu.cn/base/x?access_token=[已隐藏]',
    feishu_app_secret: '[已隐藏]',
  });
});

test('a request with too many levels is refused, and the others still get their answers', async t => {
  const sidecar = startSidecar(t, testRoot());
  const { id, revision } = await sidecar.invoke('builder.create', {});
  for (const levels of [200, 3000]) {
    // Put together as text, so that the depth is exact: 200 levels are 200 objects around an empty
    // one.
    const form = `${'{"inner":'.repeat(levels)}{}${'}'.repeat(levels)}`;
    const payload = `{"id":"${id}","revision":${revision},"form":${form}}`;
    sidecar.write(`{"request_id":"deep","type":"builder.save","payload":${payload}}\n`);
    await sidecar.invoke('system.ping');
    // The answer is unsolicited because `invoke` didn't send the request. Taking it out keeps the
    // second round from matching the answer of the first.
    assert.match(sidecar.unsolicited.pop() ?? '', /"deep","ok":false,.*"code":"invalid_payload"/);
  }
});

test('a log that another program blocks stops no request', async t => {
  const root = testRoot();
  // A folder in its place can't be written either.
  mkdirSync(join(root, 'runtime/logs/sidecar-requests.jsonl'), { recursive: true });
  const sidecar = startSidecar(t, root);
  // The log is flushed before answers are written, so an error that escaped from there would cost
  // this answer.
  await sidecar.invoke('system.ping');
  assert.match(sidecar.errors(), /can't be written/);
});

test('a full disk is reported as such, and the draft stays as it was', async t => {
  // Loaded into the sidecar before its own code. Once a statement mentions WAL, that connection
  // may use 50 pages at most. With SQLite's default of 4096 bytes a page that is 204,800 bytes,
  // too few for the description of 300,000 bytes below.
  const smallDisk = `import { DatabaseSync } from 'node:sqlite';
    const { exec } = DatabaseSync.prototype;
    DatabaseSync.prototype.exec = function (sql) {
      exec.call(this, sql);
      if (sql.includes('WAL')) exec.call(this, 'PRAGMA max_page_count = 50');
    };`;
  // Node splits this variable at spaces, so the code has to be encoded.
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(smallDisk)}`;
  const { invoke } = startSidecar(t, testRoot(), { NODE_OPTIONS });
  const draft = await invoke('builder.create', {});
  const { id, revision } = draft;
  const form = { ...draft.form, description: '厨'.repeat(100_000) };
  await assert.rejects(invoke('builder.save', { id, revision, form }), { message: DISK_FULL });
  // Compares the revision, too: a failed save must not raise it. The smaller save after it uses
  // the same revision and shows that the database still takes writes.
  assert.deepEqual(await invoke('builder.get', { id }), draft);
  await invoke('builder.save', { id, revision, form: draft.form });
});

test('a rule of the script decides whether a command runs and what is answered', async t => {
  // `effect` tells whether the group was really saved. As an answer, 'nothing' means that a later
  // ping was answered first, and 'exit 3' that the process ended with this code.
  const cases: [rule: Partial<Rule> & { do: string }, answer: unknown, effect: boolean][] = [
    [{ do: 'error', message: '断开', code: 'lost' }, { message: '断开', code: 'lost' }, false],
    [{ do: 'half', message: '停在中途' }, { message: '停在中途' }, false],
    [{ do: 'hang' }, 'nothing', false],
    [{ do: 'exit' }, 'exit 3', false],
    [{ do: 'late', delay_ms: 50 }, null, true],
    [{ do: 'fail_after', message: '超时' }, { message: '超时' }, true],
    [{ do: 'merge', result: { note: '已改' } }, { note: '已改' }, true],
    [{ do: 'lose' }, 'nothing', true],
    [{ do: 'exit_after' }, 'exit 3', true],
  ];
  await Promise.all(
    cases.map(async ([rule, answer, effect]) => {
      const root = testRoot();
      writeScript(root, { rules: [{ type: 'stores.group.set', ...rule }] });
      const sidecar = startSidecar(t, root);
      const answered = sidecar.invoke('stores.group.set', { record_id: 'recstore01', group_name: '新组' });
      // Turns a refusal into a value that can be compared. A missing code is left out, because the
      // strict comparison tells an undefined property from none.
      const settled = answered.catch(({ message, code }) => (code ? { message, code } : { message }));
      const noAnswer = sidecar.invoke('system.ping').then(() => 'nothing');
      const ended = sidecar.exited.then(code => `exit ${code}`);
      // A late answer comes after that of the ping, which would win the race. So it is awaited
      // alone.
      assert.deepEqual(
        await Promise.race(rule.do === 'late' ? [settled] : [settled, noAnswer, ended]),
        answer,
      );

      await sidecar.end();
      // A second process reads what the first one stored. The rule still applies there, but only
      // to the command that sets the group.
      const [store] = await startSidecar(t, root).invoke('stores.list');
      assert.equal(store?.local_group === '新组', effect, rule.do);
    }),
  );
});

test('rules count their requests, and the script can set the clock and send lines', async t => {
  const root = testRoot();
  const sidecar = startSidecar(t, root);
  const names = async () => {
    const { feishu_name } = await sidecar.invoke('settings.get');
    return feishu_name;
  };
  const own = await names();
  const renamed = (feishu_name: string | null, more: Partial<Rule>): Rule => {
    return { type: 'settings.get', do: 'merge', result: { feishu_name }, ...more };
  };
  // The first rule would win each time if its `match` were ignored. Request 1 gets 'first two',
  // request 2 'second', request 3 the other use of 'first two', and request 4 no rule. The last
  // rule applies from request 5 on, without limit, and its null removes the name.
  writeScript(root, {
    now: '2026-03-01T02:00:00.000Z',
    rules: [
      renamed('other payload', { match: { id: 1 }, times: 0 }),
      renamed('second', { nth: 2 }),
      renamed('first two', { times: 2 }),
      renamed(null, { nth: 5, times: 0 }),
    ],
    emit: [{ id: 'a', after_ms: 0, line: { type: 'task.progress', progress: 10 } }],
  });
  const answers = [];
  for (let i = 0; i < 6; i += 1) answers.push(await names());
  assert.deepEqual(answers, ['first two', 'second', 'first two', own, undefined, undefined]);

  assert.deepEqual(await sidecar.invoke('system.ping'), { ok_at: '2026-03-01T02:00:00.000Z' });
  // The script is read again when the next line arrives, without a restart. Line 'a' was sent
  // before, so its id keeps it from being sent again. The delayed ping leaves time for 'b'.
  writeScript(root, {
    rules: [{ type: 'system.ping', do: 'late', delay_ms: 50 }],
    emit: [
      { id: 'a', after_ms: 0, line: 'again' },
      { id: 'b', after_ms: 0, line: 'no JSON' },
    ],
  });
  await sidecar.invoke('system.ping');
  await sidecar.end();
  assert.deepEqual(sidecar.unsolicited, ['{"type":"task.progress","progress":10}', 'no JSON']);
});

test('a damaged database is renamed, and the program starts with a new one', async t => {
  const root = testRoot();
  for (const name of ['app.db', 'sidecar.lock'])
    writeIn(root, `runtime/${name}`, 'no database at all, though long enough to be one'.repeat(100));
  const sidecar = startSidecar(t, root);
  // The new database isn't empty: it starts with 30 runs.
  assert.equal((await sidecar.invoke('runs.list', {})).length, 30);
  // A listing job may still know a draft of the lost database by its id.
  assert.notEqual((await sidecar.invoke('builder.create', {})).id, 'b0001');
  await sidecar.end();
  assert.match(sidecar.errors(), /app\.db is damaged/);
  const kept = readdirSync(join(root, 'runtime')).filter(name => name.includes('damaged'));
  // Only the database is kept under a new name, not the lock file, which holds no data.
  assert.equal(kept.length, 1);
  assert.match(readFileSync(join(root, 'runtime', String(kept[0])), 'utf8'), /^no database at all/);
});

test('the program ends when its host ends, even while another process holds its input open', async t => {
  const host = spawn(process.execPath, ['-e', 'process.stdin.resume()']);
  // The input is held by this test and stays open, so only watching the host's process can end the
  // sidecar.
  const sidecar = startSidecar(t, testRoot(), { VENDARA_HOST_PID: String(host.pid) });
  // An answer shows that the start is over and the host is being watched.
  await sidecar.invoke('system.ping');
  host.kill();
  assert.equal(await sidecar.exited, 0);
});
