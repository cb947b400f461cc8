/*
 * Starts real child processes that compete with this one for the lock of a project folder. `start`
 * runs `PROGRAM` on a folder, and `said` waits for the next output, which tells who was first or
 * that a call came in. The tests share one configuration folder, and the last one relies on the
 * earlier ones having filled it.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { lockProject } from './project-lock.ts';

const ON_WINDOWS = process.platform === 'win32';

const folder = mkdtempSync(join(tmpdir(), 'instance-'));
// `privateFolder` reads this at each call, and the child processes inherit it. So the sockets stay
// out of the user's own folder.
process.env.XDG_CONFIG_HOME = folder;
after(() => rmSync(folder, { recursive: true }));

/** A program that reports whether it got the lock, then reports every call, and runs until it is killed. */
const PROGRAM = `
import { lockProject } from '${new URL('./project-lock.ts', import.meta.url)}';
const lock = await lockProject(process.argv[1], () => console.log('called'));
console.log(lock ? 'first' : 'second');
if (lock) setInterval(() => {}, 1000);
`;

function project(name: string): string {
  const root = join(folder, name);
  mkdirSync(root);
  return root;
}

function start(root: string): ChildProcess {
  const child = spawn(process.execPath, ['--input-type=module', '--eval', PROGRAM, root], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  after(() => child.kill('SIGKILL'));
  return child;
}

async function said(child: ChildProcess): Promise<string> {
  const [text] = await once(child.stdout ?? child, 'data');
  return String(text).trim();
}

test('a second program calls the first one; after the first one is killed, the lock is free', async () => {
  const root = project('killed');
  const first = start(root);
  assert.equal(await said(first), 'first');

  // Listening starts before the call, since output that arrives without a listener could be lost.
  const called = said(first);
  // `realpath` makes one path of both names, so both lead to the same address.
  const otherName = ON_WINDOWS ? root.toUpperCase() : join(folder, 'other-name');
  if (!ON_WINDOWS) symlinkSync(root, otherName);
  assert.equal(await lockProject(otherName, assert.fail), null);
  assert.equal(await called, 'called');

  first.kill('SIGKILL');
  await once(first, 'exit');
  let calls = 0;
  const lock = await lockProject(root, () => {
    calls += 1;
  });
  assert.ok(lock);
  assert.equal(await said(start(root)), 'second');
  assert.equal(calls, 1);

  await lock.release();
  assert.equal(await said(start(root)), 'first');
});

test('a closed program that still has to finish something says so, and a second start gives up with that', async t => {
  const root = project('closed');
  const first = await lockProject(root, assert.fail);
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'] });
  // Only `Date` and `setTimeout` are mocked, so this real interval can drive them. The 25 seconds
  // of waiting pass in about 25 ticks, 5 ms apart.
  const clock = setInterval(() => t.mock.timers.tick(1000), 5);
  t.after(() => clearInterval(clock));
  let work: string | undefined = '正在等图片';
  first?.windowClosed(() => work);
  await assert.rejects(lockProject(root, assert.fail), /^Error: 正在等图片$/);
  // From here on the answer is an empty text, so the general message is used.
  work = undefined;
  await assert.rejects(lockProject(root, assert.fail), /还没有退出/);
  const second = lockProject(root, assert.fail);
  await first?.release();
  await (await second)?.release();
});

test('when many programs start at the same time, only one gets the lock', async () => {
  const root = project('together');
  const answers = await Promise.all(Array.from({ length: 6 }, () => said(start(root))));
  // One piece of output may hold both `first` and `called`, so the text is searched, not compared.
  assert.equal(answers.filter(answer => answer.includes('first')).length, 1, answers.join());
});

test('a private folder that others can write to is refused', {
  skip: ON_WINDOWS && 'Windows needs no private folder',
}, async () => {
  const own = join(folder, 'vendara');
  chmodSync(own, 0o777);
  await assert.rejects(lockProject(project('open'), assert.fail), /可被其他用户访问/);
  chmodSync(own, 0o700);
  assert.ok(readdirSync(own).length > 0);
});
