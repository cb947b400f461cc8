import assert from 'node:assert/strict';
import { generateKeyPairSync, sign } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Desktop } from '../platform/desktop/index.ts';
import { bytesDigest } from '../platform/digest.ts';
import { blockFile, runProgramsAsScripts } from '../platform/test-system.ts';
import { openBackground } from './background.ts';
import { openProductReader } from './product-reader.ts';
import { createSidecar, type Sidecar } from './sidecar/index.ts';

const root = mkdtempSync(join(tmpdir(), 'host-background-'));
after(() => rmSync(root, { recursive: true }));

const unused = async () => {};
const notAsked = () => Promise.reject(new Error('not asked'));
const roundImages = { underWay: () => 0, close: unused };
const sourcing = { ...roundImages, load: notAsked };

const INSTALLER = Buffer.from('// an installer\n');
const keys = generateKeyPairSync('ed25519', {
  publicKeyEncoding: { type: 'spki', format: 'pem' },
  privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
});

/** Starts an update server with one installer. Returns the settings for it. */
async function publishUpdate() {
  const promise = { version: '9.0.0', file: 'installer', size: INSTALLER.length };
  const signed = JSON.stringify({ ...promise, sha256: bytesDigest(INSTALLER) });
  const signature = sign(null, Buffer.from(signed), keys.privateKey).toString('base64');
  const server = createServer(({ url }, response) => {
    response.end(url === '/installer' ? INSTALLER : JSON.stringify({ signed, signature }));
  }).listen(0, '127.0.0.1');
  after(() => server.close());
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  return { update_feed_url: `http://127.0.0.1:${port}/feed`, update_public_key: keys.publicKey };
}

test('an update can be installed when the sidecar does not start, because it may repair the sidecar', async () => {
  const paths = { root, program: root, resources: root, packaged: true };
  mkdirSync(join(root, 'config'));
  writeFileSync(join(root, 'config', 'settings.json'), JSON.stringify(await publishUpdate()));
  const log = () => {};
  const sidecar = createSidecar({
    ...paths,
    machineId: () => 'machine',
    recoveryFaults: () => false,
    log,
    post: log,
    handlers: {
      'multi_link.image_request': unused,
      'multi_link.sku_preview_request': unused,
      'commander.desktop_action': unused,
    },
  });
  // The executable is Node itself here, which doesn't know the local sidecar.
  await assert.rejects(sidecar.invoke('system.ping'), /服务退出/);

  const asked: string[] = [];
  const watched = {
    ...sidecar,
    invoke(type: string) {
      asked.push(type);
      return sidecar.invoke(type);
    },
  };
  const quit = Promise.withResolvers<void>();
  const desktop = { close: async () => quit.resolve() } as Partial<Desktop> as Desktop;
  const productReader = openProductReader({ root, desktop, comeBack: unused, log });
  const { updates, lasting, close } = openBackground({
    paths,
    version: '1.0.0',
    desktop,
    sidecar: watched,
    invoke: notAsked,
    productReader,
    sourcing,
    roundImages,
    log,
    onUpdate: log,
  });
  const images: string[] = [];
  lasting.pauseAll = () => {
    images.push('pause');
    return { resume: () => images.push('resume') };
  };
  for (const step of ['check', 'download']) await updates.invoke(`updates.${step}`);
  rmSync(join(root, 'runtime/downloads/updates/Vendara-9.0.0.exe'));
  await assert.rejects(updates.invoke('updates.install'));
  assert.deepEqual(asked, ['system.ping'], 'the sidecar, where scheduled tasks wait, is back');
  assert.deepEqual(images, ['pause', 'resume']);

  runProgramsAsScripts();
  for (const step of ['check', 'download', 'install']) await updates.invoke(`updates.${step}`);
  await quit.promise;
  close();
  await sidecar.end();
});

test('the listing jobs open as soon as another program frees their file', async t => {
  let blocked = true;
  const logged: string[] = [];
  blockFile(t, 'jobs.json', () => blocked);
  const log = (message: string) => void logged.push(message);
  const desktop = {} as Desktop;
  const { workbench, exit } = openBackground({
    paths: { root, program: root, resources: root, packaged: false },
    version: '1.0.0',
    desktop,
    sidecar: {} as Sidecar,
    invoke: notAsked,
    productReader: openProductReader({ root, desktop, comeBack: unused, log }),
    sourcing,
    roundImages,
    log,
    onUpdate() {},
  });
  await assert.rejects(workbench(), /“jobs\.json”正被其他程序占用/);
  assert.match(String(logged), /^workbench waits .*EBUSY/s);
  blocked = false;
  while (!(await workbench().catch(() => null))) await pause(100);
  await exit();
});
