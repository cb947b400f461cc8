import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { pageOf } from '../platform/desktop/index.ts';
import { openProgram, projectFolder } from './setup/program.ts';

const RUN = fileURLToPath(new URL('./setup/run-program.ts', import.meta.url));

function start(root: string, env: NodeJS.ProcessEnv = {}): ChildProcess {
  return spawn(process.execPath, [RUN, root], {
    env: { ...process.env, ...env },
    stdio: ['ignore', 'ignore', 'pipe'],
  });
}

function folder(t: TestContext): string {
  const root = projectFolder();
  t.after(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));
  return root;
}

/** Waits until the home page has requested its figures. */
async function opened(root: string): Promise<void> {
  const log = join(root, 'runtime/logs/sidecar-requests.jsonl');
  for (;;) {
    try {
      if (readFileSync(log, 'utf8').includes('"runs.list"')) return;
    } catch {}
    await pause(50);
  }
}

test('a second start ends at once, and the first program ends with a signal', async t => {
  const root = folder(t);
  const first = start(root);
  await opened(root);
  assert.deepEqual(await once(start(root), 'exit'), [0, null]);
  assert.equal(first.exitCode, null);
  first.kill('SIGTERM');
  assert.deepEqual(await once(first, 'exit'), [0, null]);
});

test('the program opens and closes with damaged settings', async t => {
  const root = folder(t);
  mkdirSync(join(root, 'config'));
  writeFileSync(join(root, 'config/settings.json'), '{');
  const program = start(root);
  await opened(root);
  program.kill('SIGTERM');
  assert.deepEqual(await once(program, 'exit'), [0, null]);
});

test('without a working browser, the program gives the reason', async t => {
  const root = folder(t);
  const broken = join(root, 'browser');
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
    assert.deepEqual(await once(program, 'close'), [1, null]);
    assert.match(said, reason);
  }
});

test('in test mode, the title shows it, and the page cannot change the title', async t => {
  const root = folder(t);
  writeFileSync(join(root, 'marketing-test-mode.json'), '{}');
  const program = await openProgram(root);
  t.after(() => program.end());
  const page = await pageOf(program.window);
  await page.waitForSelector('main[data-action-page=home]');
  await page.evaluate(() => {
    document.title = 'Vendara';
  });
  await page.waitForFunction(() => document.title === 'Vendara · 单店营销测试版');
});
