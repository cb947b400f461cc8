import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, mock, test } from 'node:test';
import { setImmediate as afterEvents } from 'node:timers/promises';
import type { Router } from '../router/index.ts';
import { readUpdateSettings, reconcileInstall, setupUpdates, type UpdatesOptions } from './index.ts';
import { prepareUpdateInstall } from './wait-before-install.ts';

const folder = mkdtempSync(join(tmpdir(), 'host-updates-'));
after(() => rmSync(folder, { recursive: true }));

function project(name: string, files: Record<string, unknown> = {}): string {
  const root = join(folder, name);
  for (const [path, content] of Object.entries({ 'config/settings.json': {}, ...files })) {
    mkdirSync(join(root, path, '..'), { recursive: true });
    writeFileSync(join(root, path), JSON.stringify(content));
  }
  return root;
}

const IDLE = { activities: () => [], pauseAll: () => ({ resume() {} }) };

function setup(root: string, packaged: boolean) {
  const log: string[] = [];
  const options: UpdatesOptions = {
    paths: { root, program: root, resources: root, packaged },
    version: '1.0.0',
    log: entry => log.push(entry),
    emit() {},
    openWork: () => 0,
    lasting: IDLE,
    publishing: async () => false,
    endSidecar: async () => {},
    wakeSidecar() {},
    quit() {},
  };
  return { updates: setupUpdates(options), log };
}

/** Moves the mocked time on in small steps, so that timers that are set on the way also run. */
async function pass(ms: number): Promise<void> {
  for (let passed = 0; passed < ms; passed += 300) {
    mock.timers.tick(300);
    await afterEvents();
  }
}

test('an installed program checks for updates by itself, a checkout and a test version never do', async () => {
  mock.timers.enable({ apis: ['setTimeout', 'setInterval', 'Date'] });
  try {
    const source = { update_feed_url: 'ftp://feed', update_public_key: 'PEM' };
    const installed = setup(project('installed', { 'config/settings.json': source }), true);
    const sourceless = setup(project('sourceless'), true);
    const checkout = setup(project('checkout'), false);
    const marketing = setup(project('marketing', { 'marketing-test-mode.json': {} }), true);
    mock.timers.tick(15_000);
    while (installed.log.length === 0) await afterEvents();
    assert.match(String(installed.log), /^update-check-failed 更新地址不正确/);
    installed.updates.close();
    sourceless.updates.close();

    await assert.rejects(checkout.updates.invoke('updates.check'), /开发版本/);
    await assert.rejects(marketing.updates.invoke('updates.check'), /不执行在线更新/);
    const { message } = (await marketing.updates.invoke('updates.status')) as { message: string };
    assert.equal(message, '营销测试版不执行在线更新');
    assert.deepEqual([sourceless.log, checkout.log, marketing.log], [[], [], []]);
  } finally {
    mock.timers.reset();
  }
});

test('an installation waits for open work and for the sidecar, but only for a limited time', async () => {
  mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  try {
    const forever = new Promise<never>(() => {});
    const attempts: [
      name: string,
      workEndsAt: number,
      publishing: (passed: number) => boolean | Promise<boolean>,
      sidecarEnds: Promise<void>,
      outcome: RegExp,
    ][] = [
      ['all ends in time', 119_000, () => false, Promise.resolve(), /^ready after 119\d\d\d$/],
      ['a plan publishes', 0, passed => passed < 60_000, Promise.resolve(), /^ready after 60\d\d\d$/],
      [
        'an answer gets lost',
        0,
        passed => passed === 0 && forever,
        Promise.resolve(),
        /^ready after 30\d\d\d$/,
      ],
      ['nobody answers', 0, () => forever, Promise.resolve(), /^不能确定.*没有安装。请重新打开软件/],
      ['work stays open', Infinity, () => false, Promise.resolve(), /^还有操作没有完成/],
      ['the sidecar hangs', 0, () => false, forever, /^还有工作没有及时结束/],
    ];
    for (const [name, workEndsAt, plan, sidecarEnds, outcome] of attempts) {
      const begun = Date.now();
      const openWork = () => (Date.now() - begun < workEndsAt ? 1 : 0);
      const publishing = async () => plan(Date.now() - begun);
      const endSidecar = () => sidecarEnds;
      const settled = prepareUpdateInstall({ openWork, lasting: IDLE, publishing, endSidecar }).then(
        () => `ready after ${Date.now() - begun}`,
        error => error.message,
      );
      await pass(155_000);
      assert.match(await Promise.race([settled, afterEvents('still waiting')]), outcome, name);
    }
  } finally {
    mock.timers.reset();
  }
});

test('an installation waits for the answer to a paid call, which may take five minutes', async () => {
  mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  try {
    const attempts: [endsAt: number, outcome: RegExp][] = [
      [300_000, /^ready after 300\d\d\d$/],
      [Infinity, /^还有商品页面正在读取，更新没有安装/],
    ];
    for (const [endsAt, outcome] of attempts) {
      const begun = Date.now();
      const activities = () => (Date.now() - begun < endsAt ? ['商品页面正在读取'] : []);
      const lasting = { ...IDLE, activities };
      const others = { openWork: () => 0, publishing: async () => false, endSidecar: async () => {} };
      const settled = prepareUpdateInstall({ lasting, ...others }).then(
        () => `ready after ${Date.now() - begun}`,
        error => error.message,
      );
      await pass(335_000);
      assert.match(await Promise.race([settled, afterEvents('still waiting')]), outcome);
    }
  } finally {
    mock.timers.reset();
  }
});

test('missing settings are read from the ones that came with the program', async () => {
  const own = { update_feed_url: 'https://own.example/feed.json', update_public_key: '' };
  const shipped = { update_feed_url: 'https://shipped.example/feed.json', update_public_key: 'PEM' };
  const root = project('own', { 'config/settings.json': own });
  const resources = project('shipped', { 'config/settings.json': shipped });
  assert.deepEqual(await readUpdateSettings({ root, resources }), {
    feedUrl: own.update_feed_url,
    publicKey: 'PEM',
  });
});

test('the sidecar is told of a new version until it has accepted it', async () => {
  const root = project('reconcile');
  const heard: string[] = [];
  const start = (version: string, failure?: Error) => {
    const invoke = async (type: string) => {
      heard.push(`${type} ${version}`);
      if (failure) throw failure;
    };
    return reconcileInstall({ root, version, invoke: invoke as Router['invoke'] });
  };
  await start('1.0.0');
  await start('1.0.0');
  await assert.rejects(start('1.1.0', new Error('助手服务退出')), /退出/);
  await start('1.1.0');
  await start('1.1.0');
  assert.deepEqual(
    heard.map(message => message.replace('commander.install_reconcile ', '')),
    ['1.0.0', '1.1.0', '1.1.0'],
  );
});
