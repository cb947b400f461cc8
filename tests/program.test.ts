/*
 * Starts the program as a real process and checks how it opens, refuses to open and ends. Most
 * tests give it a folder of their own, wait in opened() until the request log shows the home page
 * at work, and stop it with interrupt(). One test uses openProgram() instead, because it needs the
 * page itself. What they judge by are exit codes, error output and the files left in the folder.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { findBrowser } from '../platform/desktop/index.ts';
import { prepareImageSimulation } from '../scripts/image-simulation/index.ts';
import { openProgram, projectFolder } from './setup/program.ts';

const RUN = fileURLToPath(new URL('./setup/run-program.ts', import.meta.url));

const onWindows = process.platform === 'win32';

/** Starts the program as the first process of a group, as a terminal does. */
function start(root: string, env: NodeJS.ProcessEnv = {}): ChildProcess {
  return spawn(process.execPath, [RUN, root], {
    env: { ...process.env, ...env },
    detached: !onWindows,
    stdio: ['ignore', 'ignore', 'pipe'],
  });
}

function folder(t: TestContext): string {
  const root = projectFolder();
  // The retries help where a process that is just ending still holds a file.
  t.after(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));
  return root;
}

/** Waits until the home page has requested its figures. */
async function opened(root: string, program: ChildProcess): Promise<void> {
  const log = join(root, 'runtime/logs/sidecar-requests.jsonl');
  // Ends as soon as the program has exited, so a failed start is reported at once and not waited
  // for. Until the log exists, reading it throws, which simply means another round.
  while (program.exitCode === null) {
    try {
      if (readFileSync(log, 'utf8').includes('"runs.list"')) return;
    } catch {}
    await pause(50);
  }
  assert.fail('The program ended before it was open');
}

/** Ends a program as Ctrl+C in a terminal does: all processes of its group get the signal. */
async function interrupt(program: ChildProcess): Promise<void> {
  if (onWindows) program.kill();
  else process.kill(-Number(program.pid), 'SIGINT');
  // Only a Windows console can tell a program to end. Without one, it can only be killed.
  assert.deepEqual(await once(program, 'exit'), onWindows ? [null, 'SIGTERM'] : [0, null]);
}

test('a second start ends at once, and the first program and its sidecar end properly', async t => {
  const root = folder(t);
  const first = start(root);
  await opened(root, first);
  // The second start leaves with code 0, as finding a running program is no error, and the first
  // must be untouched by it.
  assert.deepEqual(await once(start(root), 'exit'), [0, null]);
  assert.equal(first.exitCode, null);
  await interrupt(first);
  const log = readFileSync(join(root, 'runtime/logs/startup.log'), 'utf8');
  if (!onWindows) assert.match(log, /"type":"exit","code":0/);
});

test('the program opens and closes with damaged settings', async t => {
  const root = folder(t);
  mkdirSync(join(root, 'config'));
  // A single brace is not valid JSON, so reading the settings has to fail.
  writeFileSync(join(root, 'config/settings.json'), '{');
  const program = start(root);
  await opened(root, program);
  await interrupt(program);
});

test('without a working browser, the program gives the reason', {
  skip: onWindows && 'There, the reason is in a message box that waits for the seller',
}, async t => {
  const root = folder(t);
  const broken = join(root, 'browser');
  // The fake browser exits with 3, and the second case expects that number in the message.
  writeFileSync(broken, '#!/bin/sh\nexit 3\n', { mode: 0o755 });
  const cases: [env: NodeJS.ProcessEnv, said: RegExp][] = [
    [{ PATH: '/nowhere', VENDARA_BROWSER: '' }, /没有找到.*apt-get install chromium/],
    [{ VENDARA_BROWSER: broken }, /没有启动成功（退出代码 3）/],
  ];
  for (const [env, reason] of cases) {
    const program = start(root, env);
    let said = '';
    program.stderr?.on('data', text => {
      said += text;
    });
    // Waits for close, which comes after the error output has ended. At exit, part of the text
    // could still be on its way.
    assert.deepEqual(await once(program, 'close'), [1, null]);
    assert.match(said, reason);
  }
});

test('the program opens although the browser of the last start is still closing', {
  skip: onWindows,
}, async t => {
  const root = folder(t);
  const browser = join(root, 'browser');
  const first = `${browser}-was-busy`;
  // On its first run the script finds no marker, creates it and exits without a browser. Each
  // later run finds the marker and becomes the real browser, so the program has to try again.
  writeFileSync(browser, `#!/bin/sh\n[ -e ${first} ] && exec ${findBrowser()} "$@"\n: > ${first}\n`, {
    mode: 0o755,
  });
  const program = start(root, { VENDARA_BROWSER: browser });
  await opened(root, program);
  await interrupt(program);
});

test('in test mode, the title shows it, and the page cannot change the title', async t => {
  const root = projectFolder();
  writeFileSync(join(root, 'marketing-test-mode.json'), '{}');
  const program = await openProgram(root);
  t.after(() => program.end());
  const page = await program.homePage();
  await page.evaluate(() => {
    document.title = 'Vendara';
  });
  // The page has just set a shorter title, so this holds only once the program has put its own
  // back.
  await page.waitForFunction(() => document.title === 'Vendara · 单店营销测试版');
});

test('a start without the image simulation ends its test mode, but not that of a test edition', async t => {
  const root = folder(t);
  prepareImageSimulation(root);
  const marker = join(root, 'marketing-test-mode.json');
  // The last two cases differ by one line break. Only the marker without it outlasts the start.
  const cases: [content: string, stays: boolean][] = [
    [readFileSync(marker, 'utf8'), false],
    ['{}\n', false],
    ['{}', true],
  ];
  for (const [content, stays] of cases) {
    writeFileSync(marker, content);
    const program = start(root);
    await opened(root, program);
    assert.equal(existsSync(marker), stays, content);
    await interrupt(program);
    // The next round uses the same folder. With the old log still there, opened() would find the
    // earlier request and return before the new program is open.
    rmSync(join(root, 'runtime/logs'), { recursive: true });
  }
});
