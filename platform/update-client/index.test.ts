/*
 * Runs the update client against a local HTTP server that hands out a signed feed and an
 * installer. The server answers from `feed`, `file` and `cut`, which are shared by the tests and
 * set back before each one, so a test changes them first and then calls the client. A client goes
 * through check, download and quitAndInstall in this order, because the later steps need the offer
 * that the check has kept. What it emits is collected in `reports`, and a started installer leaves
 * its arguments in the file `told`.
 */
import assert from 'node:assert/strict';
import childProcess from 'node:child_process';
import { generateKeyPairSync, sign } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { syncBuiltinESMExports } from 'node:module';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { bytesDigest } from '../digest.ts';
import { runProgramsAsScripts } from '../test-system.ts';
import { createUpdateClient, type UpdateClientOptions } from './index.ts';

/**
 * The space and the Chinese signs show that such a path reaches the installer as one unchanged
 * argument.
 */
const root = mkdtempSync(join(tmpdir(), 'updates 更新 '));
const folder = join(root, 'downloads');
const told = join(root, 'told.json');
const keys = generateKeyPairSync('ed25519', {
  publicKeyEncoding: { type: 'spki', format: 'pem' },
  privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
});

/** It writes its arguments into a file. It is so large that the download has several pieces. */
const INSTALLER = Buffer.from(`
require('node:fs').writeFileSync(${JSON.stringify(told)}, JSON.stringify(process.argv.slice(2)));
//${'.'.repeat(500_000)}`);
/**
 * Compared as numbers, 1.10.0 is newer than the running 1.9.0. Compared as plain text it would be
 * older.
 */
const UPDATE = {
  version: '1.10.0',
  notes: '更快',
  file: 'files/installer',
  size: INSTALLER.length,
  sha256: bytesDigest(INSTALLER),
};

let feed = '';
let file: Buffer;
let cut = false;
/**
 * Clients ask for /latest by default, so their checks also go through the redirect. The relative
 * `file` is resolved against that first address and gives /files/installer.
 */
const server = createServer((request, response) => {
  if (request.url === '/feed.json') return response.end(feed);
  if (request.url !== '/files/installer') return response.writeHead(302, { location: '/feed.json' }).end();
  response.setHeader('content-length', file.length);
  // The header promises the full length, but the connection ends after 200,000 bytes, so the
  // client sees a broken transfer and not a short file.
  if (cut) response.write(file.subarray(0, 200_000), () => response.destroy());
  else response.end(file);
}).listen(0, '127.0.0.1');
await once(server, 'listening');
const { port } = server.address() as AddressInfo;

after(() => {
  server.close();
  rmSync(root, { recursive: true });
});
beforeEach(() => {
  feed = announcing();
  file = INSTALLER;
  cut = false;
});

/** A signed feed with the update. A test can change parts of it. */
function announcing(changes: object = {}): string {
  // Changes are made before signing, so the signature fits them and the feed can only be refused
  // for its content.
  const signed = JSON.stringify({ ...UPDATE, ...changes });
  const signature = sign(null, Buffer.from(signed), keys.privateKey).toString('base64');
  return JSON.stringify({ signed, signature });
}

function open({
  feedUrl = `http://127.0.0.1:${port}/latest`,
  ...options
}: Partial<UpdateClientOptions & { feedUrl: string }> = {}) {
  const reports: unknown[] = [];
  const client = createUpdateClient({
    version: '1.9.0',
    root,
    folder,
    source: async () => ({ feedUrl, publicKey: keys.publicKey }),
    log() {},
    quit: () => reports.push('quit'),
    system: { platform: 'linux', env: {} },
    ...options,
  });
  client.reports
    .on('available', ({ version }) => reports.push(`available ${version}`))
    .on('current', () => reports.push('current'))
    .on('downloaded', ({ version }) => reports.push(`downloaded ${version}`));
  return { client, reports };
}

/**
 * Waits for up to 200 × 25 ms, which is 5 seconds, and then fails.
 */
async function until(met: () => boolean): Promise<void> {
  for (let wait = 0; wait < 200 && !met(); wait += 1) await pause(25);
  assert.ok(met());
}

runProgramsAsScripts();

test('an update is found, downloaded and installed into the project', async () => {
  const { client, reports } = open();
  const progress: number[] = [];
  client.reports.on('progress', percent => progress.push(percent));
  await client.check();
  await client.download();
  // The last piece brings the received bytes to exactly `size`, which is reported as 100.
  assert.ok(progress.length > 1 && progress.at(-1) === 100, String(progress));

  await client.quitAndInstall();
  // quitAndInstall waits only until the installer has been started, not until it has done its
  // work.
  await until(() => existsSync(told));
  assert.deepEqual(reports, ['available 1.10.0', 'downloaded 1.10.0', 'quit']);
  // The file exists for a moment before its content is written, and empty text can't be parsed as
  // JSON.
  await until(() => readFileSync(told, 'utf8') !== '');
  assert.deepEqual(JSON.parse(readFileSync(told, 'utf8')), [
    ...['--root', root],
    ...['--wait-for-process', String(process.pid)],
    '--restart',
  ]);
  // A later test takes a missing file as proof that no installer ran.
  rmSync(told);
});

test('only a newer version with a valid signature is offered', async () => {
  // Without a refusal, the check must end with `current`. The changed text is altered after
  // signing, so its signature no longer fits. The endless feed has 2,000,000 bytes, more than the
  // limit of 1024 × 1024.
  const feeds: [name: string, text: string, refusal: RegExp | null][] = [
    ['an older version', announcing({ version: '1.8.9' }), null],
    ['the running version', announcing({ version: '1.9.0' }), null],
    ['a changed text', announcing().replace('1.10.0', '1.11.0'), /签名不正确/],
    ['a version that leads elsewhere', announcing({ version: '../../1.10.0' }), /内容有误/],
    ['an open address', announcing({ file: 'http://example.com/installer' }), /https/],
    ['an endless feed', ' '.repeat(2_000_000), /过大/],
  ];
  for (const [name, text, refusal] of feeds) {
    feed = text;
    const { client, reports } = open();
    if (refusal) await assert.rejects(client.check(), refusal, name);
    else await client.check();
    assert.deepEqual(reports, refusal ? [] : ['current'], name);
    // Neither a refused nor an outdated feed leaves an offer behind, so there is nothing to
    // download.
    await assert.rejects(client.download(), /请先检查更新/, name);
  }
});

test('a file with a wrong size or digest is neither kept nor run', async () => {
  const changed = Buffer.from(INSTALLER);
  // The size stays the same, so only the digest can tell the difference.
  changed[INSTALLER.length - 1] = 0;
  const files: [name: string, bytes: Buffer, failure: RegExp][] = [
    ['changed', changed, /不一致/],
    ['longer', Buffer.concat([INSTALLER, INSTALLER]), /不一致/],
    ['shorter', INSTALLER.subarray(1), /不一致/],
    ['cut off', INSTALLER, /检查网络/],
  ];
  for (const [name, bytes, failure] of files) {
    file = bytes;
    cut = name === 'cut off';
    const { client } = open();
    await client.check();
    await assert.rejects(client.download(), failure, name);
    // The download creates the folder before it writes, so an empty list means that the partial
    // file was removed again.
    assert.deepEqual(readdirSync(folder), [], name);
  }

  cut = false;
  const { client } = open();
  await client.check();
  await client.download();
  // Replaces the file after its download was accepted. The digest must be checked again just
  // before the start.
  writeFileSync(join(folder, String(readdirSync(folder)[0])), changed);
  await assert.rejects(client.quitAndInstall(), /不一致/);
  assert.equal(existsSync(told), false);
});

test('an installer that the system blocks is reported, and the program goes on', async t => {
  t.mock.method(childProcess, 'spawn', () => {
    throw Object.assign(new Error('spawn EPERM'), { code: 'EPERM' });
  });
  // Modules that import `spawn` by name see the replacement only after this call. The same holds
  // for the restored function below.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  const { client, reports } = open();
  await client.check();
  await client.download();
  await assert.rejects(client.quitAndInstall(), /^Error: 安装程序不能启动/);
  assert.ok(!reports.includes('quit'));
});

test('an error of the proxy is recognised, and the proxy can be switched off', async () => {
  const refusing = 'http://127.0.0.1:1';
  const { client, reports } = open({ system: { platform: 'linux', env: { http_proxy: refusing } } });
  // The failed connection was to port 1 and not to the server's port, which marks it as an error
  // of the proxy.
  await assert.rejects(client.check(), { detail: /^ERR_PROXY_CONNECTION_FAILED / });
  // The client keeps its connection, so the next check already goes directly to the server.
  client.session?.useDirect();
  await client.check();
  assert.deepEqual(reports, ['available 1.10.0']);

  const unreachable = { feedUrl: 'https://127.0.0.1:1/feed.json' };
  // The test server serves as the proxy here. It has no handler for CONNECT requests, so Node
  // closes the connection and no tunnel is made.
  const blocked = { https_proxy: `http://127.0.0.1:${port}` };
  const tunnel = open({ ...unreachable, system: { platform: 'linux', env: blocked } });
  await assert.rejects(tunnel.client.check(), { detail: /^ERR_TUNNEL_CONNECTION_FAILED / });
  // Without a proxy, the refused port is the server's own, so the message stays as it is.
  await assert.rejects(open(unreachable).client.check(), { detail: /^connect ECONNREFUSED / });
});
