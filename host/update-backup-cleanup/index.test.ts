import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { generateKeyPairSync, sign } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { bytesDigest, textDigest } from '../../platform/digest.ts';
import { noLinks } from '../../platform/test-system.ts';
import { appPayload, createCleanup } from './index.ts';

const { publicKey, privateKey } = generateKeyPairSync('ed25519');
const sha256 = (text: string) => bytesDigest(Buffer.from(text)).toUpperCase();

type Files = Record<string, string>;

/** A stand-in for the PowerShell that starts the first script. It answers with a process id. */
const FIRST_POWERSHELL = `
require('node:stream/consumers').text(process.stdin).then(sent => {
  require('node:fs').writeFileSync(process.argv[1], Buffer.from(sent, 'base64'));
  process.stdout.write(Buffer.from('4711').toString('base64') + '.');
});
`;

/** A newly updated installation with signed cleanup scripts. In place of the launcher, the code in `script` runs. */
function install(t: TestContext, script = '') {
  const root = mkdtempSync(join(tmpdir(), "vendara's 清理 "));
  t.after(() => rmSync(root, { recursive: true }));
  const write = (files: Files) => {
    for (const [name, content] of Object.entries(files)) {
      mkdirSync(dirname(join(root, name)), { recursive: true });
      writeFileSync(join(root, name), content);
    }
  };
  const cleanup = (name: string) => join(root, 'runtime', 'update-cleanup', name);
  const change = (name: string, fields: object) =>
    writeFileSync(
      cleanup(name),
      JSON.stringify({ ...JSON.parse(readFileSync(cleanup(name), 'utf8')), ...fields }),
    );

  const shared = {
    schema: 'vendara-update-cleanup-1',
    backup_path: 'D:\\备份\\1.0.239',
    manifest_path: 'D:\\备份\\1.0.239\\manifest.json',
    backup_id: 'b1',
    manifest_sha256: 'AB',
    source_version: '1.0.239',
    target_version: '1.0.240',
    created_at: '2026-03-01T02:00:00Z',
  };
  const payload_sha256 = {
    executable: sha256('host'),
    sidecar: sha256('sidecar'),
    app: textDigest(`a/b.ts|1|${sha256('b')}\na0.ts|2|${sha256('a0')}\n`).toUpperCase(),
  };
  const transaction = { ...shared, app_layout: 'directory', payload_sha256, generation: 7 };
  write({
    'Vendara.exe': 'host',
    'resources/sidecar.exe': 'sidecar',
    'resources/app/a0.ts': 'a0',
    'resources/app/a/b.ts': 'b',
    'runtime/update-cleanup/cleanup-pending.json': `\uFEFF${JSON.stringify(transaction)}`,
    'runtime/update-cleanup/backup.json': JSON.stringify(shared),
  });
  for (const name of ['update-cleanup.ps1', 'update-cleanup-launcher.ps1']) {
    writeFileSync(cleanup(name), `# ${name}`);
    writeFileSync(
      cleanup(`${name}.sig`),
      sign(null, Buffer.from(`# ${name}`), privateKey).toString('base64'),
    );
  }

  const started: string[][] = [];
  const events: string[] = [];
  const program = {
    app_version: '1.0.240.0',
    executable_path: join(root, 'Vendara.exe'),
    resources_path: join(root, 'resources'),
    app_path: join(root, 'resources', 'app'),
    sidecar_path: join(root, 'resources', 'sidecar.exe'),
  };
  const answers: Record<string, unknown> = { 'system.ping': {}, 'system.selfcheck': {} };
  const { ready, exit } = createCleanup({
    root,
    publicKey: publicKey.export({ type: 'spki', format: 'pem' }).toString(),
    packaged: true,
    runtime: () => program,
    invoke: (async (type: string) => answers[type]) as never,
    log: () => {},
    diagnose: event => events.push(event),
    launch: ((_: string, args: string[], options: object) => {
      started.push(args);
      const code = args.includes('-File') ? script : FIRST_POWERSHELL;
      return spawn(process.execPath, ['-e', code, cleanup('sent.json')], options);
    }) as typeof spawn,
  });
  const read = (name: string) => JSON.parse(readFileSync(cleanup(name), 'utf8'));
  return { root, write, cleanup, change, read, started, events, program, answers, ready, exit };
}

type Installation = ReturnType<typeof install>;

test('a healthy update is recorded and cleaned up once, and the launcher runs when the program ends', async t => {
  const { root, cleanup, read, started, ready, exit } = install(t, 'console.log("done")');
  await ready();
  await ready();
  const health = read('cleanup-health.json');
  assert.deepEqual(
    [health.app_version, health.target_version, health.app_layout, health.generation],
    ['1.0.240.0', '1.0.240', 'directory', 7],
  );
  assert.equal(started.length, 1);
  const { args, ...sent } = read('sent.json');
  assert.deepEqual(sent, {
    script_path: cleanup('update-cleanup.ps1'),
    sha256: bytesDigest(Buffer.from('# update-cleanup.ps1')),
    root,
  });
  for (const commandLine of [args, String(started[0])]) assert.ok(!commandLine.includes(root), commandLine);

  assert.deepEqual(await exit(), { status: 'completed', exit_code: 0, signal: null });
  const [file, ...parameters] = started[1]?.slice(started[1].indexOf('-File') + 1) ?? [];
  assert.equal(file, cleanup('update-cleanup-launcher.ps1'));
  assert.deepEqual(parameters, ['-TargetDir', root, '-HostProcessId', String(process.pid)]);
  assert.equal(readFileSync(join(root, 'runtime/logs/update-cleanup-child.stdout.log'), 'utf8'), 'done\n');
  assert.equal(await exit(), undefined);
  assert.equal(started.length, 2);
});

test('when anything does not match, the backup stays and no script runs', async t => {
  const cases: [fault: string, make: (update: Installation) => void, error: RegExp][] = [
    ['no pointer', ({ cleanup }) => rmSync(cleanup('backup.json')), /找不到备份指针/],
    ['another backup', ({ change }) => change('backup.json', { created_at: '' }), /不一致；保留备份/],
    ['another schema', ({ change }) => change('backup.json', { schema: 'other' }), /不一致；保留备份/],
    ['a broken transaction', ({ cleanup }) => writeFileSync(cleanup('cleanup-pending.json'), '{'), /已损坏/],
    ['another program', ({ write }) => write({ 'Vendara.exe': 'other' }), /程序文件与更新内容不一致/],
    ['another sidecar', ({ write }) => write({ 'resources/sidecar.exe': '' }), /程序文件与更新内容不一致/],
    ['one file more', ({ write }) => write({ 'resources/app/c.ts': '' }), /程序文件与更新内容不一致/],
    [
      'no answer of the sidecar',
      ({ answers }) => Object.assign(answers, { 'system.selfcheck': null }),
      /返回无效/,
    ],
    [
      'another version',
      ({ program }) => Object.assign(program, { app_version: '1.0.241' }),
      /1\.0\.241.*1\.0\.240/,
    ],
  ];
  for (const [fault, make, error] of cases) {
    await t.test(fault, async t => {
      const update = install(t);
      update.write({ 'runtime/update-cleanup/cleanup-health.json': '{}' });
      make(update);
      await update.ready();
      assert.match(update.read('cleanup-status.json').cleanup_error, error);
      assert.ok(!existsSync(update.cleanup('cleanup-health.json')));
      assert.equal(await update.exit(), undefined);
      assert.deepEqual(update.started, []);
    });
  }
});

test('a program folder with a link is not the installed one', { skip: noLinks }, async t => {
  const { root, program } = install(t);
  symlinkSync(root, join(root, 'resources/app/a/link'));
  await assert.rejects(appPayload(program.app_path), /不能包含链接.*link$/);
});

test('a script that was never signed, or was changed after that, does not run', async t => {
  const { cleanup, read, started, ready, exit } = install(t);
  writeFileSync(cleanup('update-cleanup.ps1'), 'Remove-Item C:\\ -Recurse');
  rmSync(cleanup('update-cleanup-launcher.ps1.sig'));
  await ready();
  assert.match(read('cleanup-status.json').cleanup_error, /没有有效签名.*update-cleanup\.ps1$/);
  const result = await exit();
  assert.equal(result?.status, 'start_failed');
  assert.match(read('cleanup-status.json').cleanup_error, /没有有效签名.*launcher\.ps1$/);
  assert.deepEqual(started, []);
});

test('without an update there is nothing to do', async t => {
  const { cleanup, events, started, ready, exit } = install(t);
  rmSync(cleanup('cleanup-pending.json'));
  await ready();
  assert.equal(await exit(), undefined);
  assert.deepEqual([events, started], [['cleanup.exit'], []]);
  assert.ok(!existsSync(cleanup('cleanup-status.json')));
});

test('a launcher that fails is recorded, and one that hangs is ended', async t => {
  const failing = install(t, 'process.exit(3)');
  await failing.ready();
  assert.deepEqual(await failing.exit(), { status: 'failed', exit_code: 3, signal: null });
  assert.match(failing.read('cleanup-status.json').cleanup_error, /code 3, signal none/);

  const hanging = install(t, 'setTimeout(() => {}, 60_000)');
  await hanging.ready();
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const ended = hanging.exit();
  while (!hanging.events.includes('spawn_result')) await new Promise(setImmediate);
  t.mock.timers.tick(15_000);
  assert.deepEqual(await ended, { status: 'timeout', timeout_ms: 15_000 });
  while (!hanging.events.includes('child_exit')) await new Promise(setImmediate);
});

test('a sidecar that does not answer in time fails the check', async t => {
  const update = install(t);
  const asked = Promise.withResolvers<void>();
  Object.defineProperty(update.answers, 'system.ping', {
    get() {
      asked.resolve();
      return new Promise(() => {});
    },
  });
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const checked = update.ready();
  await asked.promise;
  await new Promise(setImmediate);
  t.mock.timers.tick(15_000);
  await checked;
  assert.match(update.read('cleanup-status.json').cleanup_error, /15 秒内没有应答/);
});

test('a program in one file has the digest of this file', async t => {
  const { program } = install(t);
  assert.deepEqual(await appPayload(program.executable_path), { layout: 'archive', hash: sha256('host') });
});
