/*
 * Tests the local server over real sockets. One server is started for all tests, with a fake
 * `route` and `invoke` that record in `calls` what reaches them. The tests share this state and
 * depend on their order: some empty `calls` before they count, one switches `authorized` off and
 * on again, and the last one closes the server, so a test that needs it must come earlier.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { Agent, type IncomingMessage, type RequestOptions, request } from 'node:http';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { refuse } from '../../platform/refusal.ts';
import { decrypt } from '../../platform/secrets.ts';
import { encryptWithoutPowerShell } from '../../platform/test-system.ts';
import type { Router } from '../router/index.ts';
import { startLocalApi } from './index.ts';

const root = mkdtempSync(join(tmpdir(), 'local-api-'));
/**
 * Undefined when the variable isn't set. The `after` hook then deletes it, because assigning
 * undefined to an environment variable stores the text 'undefined'.
 */
const configHome = process.env.XDG_CONFIG_HOME;
process.env.XDG_CONFIG_HOME = root;

encryptWithoutPowerShell();

const calls: unknown[][] = [];
/**
 * Requests to /wait stay unanswered until the closing test resolves this.
 */
const waiting = Promise.withResolvers<string>();
let authorized = true;
/**
 * The progress of the latest `readRows`. `read` grows only when the consumer asks for the next
 * row, so it shows how far the server has read.
 */
const list = { read: 0, isOver: false };
/** Each has 100 KB. */
async function* readRows(count: number) {
  Object.assign(list, { read: 0, isOver: false });
  try {
    for (; list.read < count; list.read += 1) yield { id: list.read, text: 'x'.repeat(100_000) };
  } finally {
    // Runs also when the consumer stops early, which is how a test sees that the server has let go
    // of the list.
    list.isOver = true;
  }
}
/** Far more than the system takes for a client that doesn't read. */
const LONG = 3000;
const options = {
  root,
  // A function, so that a test can change the answer while the server runs.
  authorized: () => authorized,
  async route(method: string, path: string, body?: object): Promise<unknown> {
    // Three entries here and two in `invoke`, so a test can tell which way a request went.
    calls.push([method, path, body]);
    if (path === '/wait') return waiting.promise;
    if (path === '/blocked')
      throw Object.assign(refuse('资料未齐', 409), { blocking_items: [{ code: 'a' }] });
    // JSON has no BigInt, so this result can't be written as an answer.
    if (path === '/unwritable') return { count: 1n };
    if (path === '/list') return readRows(30);
    if (path === '/long-list') return readRows(LONG);
    // The first item can be written and the second can't, so the failure comes in the middle of
    // the list.
    if (path === '/broken-list') return Readable.from([{ id: 1 }, { id: 2n }]);
    // The error claims a status of success, which must not become the status of the answer.
    if (path === '/odd') throw Object.assign(new Error('失败 token=abc123'), { status: 200 });
    return { id: 'j1' };
  },
  invoke: (async (type: string, payload: object) => {
    calls.push([type, payload]);
    return { state: 'ready' };
  }) as Router['invoke'],
};
const api = await startLocalApi(options);
const folder = join(root, 'runtime/local-api');
const token = await decrypt(readFileSync(join(folder, 'access.dpapi')));
after(async () => {
  // The last test has already closed the server. Closing it again still resolves, because Node
  // then calls back with an error, which is taken as the result.
  await api.close();
  if (configHome === undefined) delete process.env.XDG_CONFIG_HOME;
  else process.env.XDG_CONFIG_HOME = configHome;
  rmSync(root, { recursive: true });
});

const headers = { authorization: `Bearer ${token}` };

/**
 * Sends one request and returns its status, headers and parsed JSON. Given `headers` replace the
 * default ones entirely, so `{}` sends no token. It rejects when the connection is refused or the
 * answer breaks off.
 */
async function send(
  path: string,
  { body = '', ...options }: RequestOptions & { body?: string | Buffer } = {},
) {
  const sent = request({ host: '127.0.0.1', port: api.port, path, headers, ...options });
  sent.end(body);
  const [response] = (await once(sent, 'response')) as [IncomingMessage];
  return { status: response.statusCode, headers: response.headers, ...JSON.parse(await text(response)) };
}

test('programs of the same user can find the server, and nobody else', async () => {
  assert.deepEqual(JSON.parse(readFileSync(join(folder, 'connection.json'), 'utf8')), {
    api_version: 1,
    url: `http://127.0.0.1:${api.port}`,
    credential_file: 'access.dpapi',
    process_id: process.pid,
  });
  // The mask keeps the permissions of the group and of others: 0o700 leaves 0, while 0o750 would
  // leave 0o050.
  if (process.platform !== 'win32') assert.equal(statSync(folder).mode & 0o077, 0);

  const answer = await send('/api/v1/info');
  assert.deepEqual([answer.status, answer.ok, answer.data], [200, true, { id: 'j1' }]);
  assert.equal(answer.headers['cache-control'], 'no-store');
  assert.equal(answer.headers['content-type'], 'application/json; charset=utf-8');
});

test('requests from web pages or without the token are refused', async () => {
  // Only the first character differs, so the length is still right and the content alone decides.
  const wrong = (token[0] === 'a' ? 'b' : 'a') + token.slice(1);
  // The first three carry the right token and are refused for another header. The last three have
  // no token, lack the `Bearer` prefix, or carry a wrong token.
  const cases: [number, Record<string, string>][] = [
    [403, { ...headers, host: `localhost:${api.port}` }],
    [403, { ...headers, origin: 'null' }],
    [403, { ...headers, 'sec-fetch-site': 'none' }],
    [401, {}],
    [401, { authorization: token }],
    [401, { authorization: `Bearer ${wrong}` }],
  ];
  calls.length = 0;
  for (const [status, headers] of cases) {
    const answer = await send('/api/v1/info', { headers });
    assert.deepEqual([answer.status, answer.ok], [status, false], JSON.stringify(headers));
  }
  authorized = false;
  assert.equal((await send('/api/v1/info')).status, 403);
  authorized = true;
  // None of the refused requests reached `route` or `invoke`.
  assert.deepEqual(calls, []);
});

test('a body is a JSON object of at most 1 MiB', async t => {
  // A slow machine may need longer for the large one than the server waits.
  t.mock.method(AbortSignal, 'timeout', () => new AbortController().signal);
  // The JSON around the filling takes 8 bytes, so `filled(20)` has 12 times x and is 20 bytes
  // long.
  const filled = (size: number) => `{"a":"${'x'.repeat(size - 8)}"}`;
  // Without a Content-Length, the server learns the size only by reading.
  const chunked = { ...headers, 'transfer-encoding': 'chunked' };
  // Exactly 1 MiB passes and one byte more doesn't. The bytes of the last body aren't valid UTF-8.
  const cases: [number, string | Buffer, Record<string, string>?][] = [
    [200, ''],
    [200, '{"名称":"地垫"}', chunked],
    [200, filled(1024 * 1024)],
    [413, filled(1024 * 1024 + 1)],
    [413, filled(10 * 1024 * 1024), { ...chunked, connection: 'close' }],
    [413, filled(2 * 1024 * 1024), { ...headers, expect: '100-continue' }],
    [400, '{'],
    [400, 'null'],
    [400, Buffer.from('{"a":"\xb5\xd8"}', 'latin1')],
  ];
  calls.length = 0;
  for (const [status, body, headers_ = headers] of cases) {
    const answer = await send('/x', { method: 'POST', body, headers: headers_ });
    assert.equal(answer.status, status, String(body.slice(0, 20)));
  }
  assert.deepEqual(calls.slice(0, 2), [
    ['POST', '/x', {}],
    ['POST', '/x', { 名称: '地垫' }],
  ]);
  assert.equal(calls.length, 3);
});

test('a client that never stops sending gets an answer, and its connection is closed', async () => {
  const socket = connect(api.port, '127.0.0.1');
  // A write can fail once the server has closed the connection, and an 'error' event without a
  // listener would end the process.
  socket.on('error', () => {});
  socket.write('POST / HTTP/1.1\r\nHost: x\r\nContent-Length: 9000000\r\n\r\n{');
  // Not while the answer comes after two seconds: what the server doesn't read any more can cost the client its answer.
  const sending = setInterval(() => socket.write(' '), 1_500);
  // Resolves only when the connection ends, so it also proves that the server closes it.
  const answer = await text(socket);
  clearInterval(sending);
  assert.match(answer, /^HTTP\/1.1 403 /);
});

test('an error is answered with its status and its blocking items, and without secrets', async () => {
  const blocked = await send('/blocked');
  assert.deepEqual([blocked.status, blocked.error], [409, '资料未齐']);
  assert.deepEqual(blocked.blocking_items, [{ code: 'a' }]);
  const odd = await send('/odd');
  assert.equal(odd.status, 400);
  // The message stays readable up to the secret, and the lookahead fails if the secret itself is
  // still there.
  assert.match(odd.error, /^失败 token=(?!abc123)/);
  assert.equal((await send('/api/v1/listing-jobs/a/execute', { method: 'POST' })).status, 202);
  const unwritable = await send('/unwritable');
  assert.deepEqual([unwritable.status, unwritable.ok], [500, false]);
});

test('a list is read as fast as its client receives it, and no further when the client goes away', async () => {
  const { ok, data } = await send('/list');
  assert.deepEqual([ok, data.length, data.at(-1).id], [true, 30, 29]);

  const slow = request({ host: '127.0.0.1', port: api.port, path: '/long-list', headers });
  slow.on('error', () => {});
  slow.end();
  const [response] = (await once(slow, 'response')) as [IncomingMessage];
  response.on('error', () => {});
  await once(response, 'readable');
  // Waits until the count is the same after 300 ms. The server has then stopped reading, because
  // nothing takes what it sends.
  for (let before = -1; list.read > before; await pause(300)) before = list.read;
  assert.ok(list.read < LONG / 2, `${list.read} rows`);
  slow.destroy();
  while (!list.isOver) await pause(10);
  assert.ok(list.read < LONG / 2);

  // The status has already been sent when the second item fails, so only a broken connection can
  // tell the client.
  await assert.rejects(send('/broken-list'), { message: 'aborted' }, 'half a list is no list');
});

test('image plans are read, replaced and accepted through the connector', async () => {
  const plan = '/api/v1/image-plans/p_1';
  const replacement = { approval_digest: 'd', local_replacement: { slot: 1 } };
  const accepted = { visual_confirmed: true, evidence: '已看', ai_label_evidence: '有' };
  // The last entry is the one call expected. Without it, the request must be refused before any
  // call.
  const cases: [string, string, object, number, unknown[]?][] = [
    ['GET', plan, {}, 200, ['sop.image_status', { plan_id: 'p_1' }]],
    ['GET', plan, { a: 1 }, 400],
    ['GET', `${plan}/reference-check`, {}, 200, ['sop.image_reference_check', { plan_id: 'p_1' }]],
    [
      'POST',
      `${plan}/local-replacement`,
      replacement,
      200,
      ['sop.image_run', { plan_id: 'p_1', ...replacement }],
    ],
    ['POST', `${plan}/local-replacement`, { ...replacement, local_replacement: [] }, 400],
    [
      'POST',
      `${plan}/accept`,
      { plan_id: 'p_1', ...accepted },
      200,
      ['sop.image_accept', { plan_id: 'p_1', ...accepted }],
    ],
    ['POST', `${plan}/accept`, { plan_id: 'p_2', ...accepted }, 400],
    ['POST', `${plan}/accept`, { ...accepted, extra: 1 }, 400],
    ['POST', plan, {}, 405],
    ['GET', `${plan}/other`, {}, 200, ['GET', `${plan}/other`, {}]],
  ];
  for (const [method, path, body, status, call] of cases) {
    calls.length = 0;
    const text = JSON.stringify(body);
    // A GET request carries its body only with its length.
    const answer = await send(path, {
      method,
      body: text,
      headers: { ...headers, 'content-length': Buffer.byteLength(text) },
    });
    assert.equal(answer.status, status, `${method} ${path} ${answer.error}`);
    assert.deepEqual(calls, call ? [call] : []);
  }
});

test('a server is closed when its connection file cannot be written', { timeout: 5_000 }, async () => {
  const blocked = join(root, 'blocked');
  // A file stands where a folder is needed, so creating the folder in it fails after the server
  // has begun to listen.
  writeFileSync(blocked, '');
  const servers = () => process.getActiveResourcesInfo().filter(name => name === 'TCPServerWrap').length;
  const before = servers();
  await assert.rejects(startLocalApi({ ...options, root: blocked }), { code: 'ENOTDIR' });
  // A closed server may leave the list of resources only some turns later. The test's timeout ends
  // the loop if it never does.
  while (servers() > before) await new Promise(setImmediate);
});

test('closing waits only for answers that are being sent', async () => {
  // Keeps its connection open after an answer, so closing meets an idle connection, a silent one,
  // and one that waits for its answer.
  const agent = new Agent({ keepAlive: true });
  await send('/kept', { agent });
  const silent = connect(api.port, '127.0.0.1');
  await once(silent, 'connect');
  // One client has gone away in the meantime.
  const gone = request({ host: '127.0.0.1', port: api.port, path: '/wait', headers });
  gone.on('error', () => {});
  gone.end();
  const answer = send('/wait', { agent });
  // Both requests must have reached `route` before one client leaves, or its departure wouldn't
  // fall into an answer.
  while (calls.filter(([, path]) => path === '/wait').length < 2) await new Promise(setImmediate);
  gone.destroy();

  // Closing begins before the answer is there, so the answer must still get through.
  const closed = api.close();
  waiting.resolve('done');
  assert.equal((await answer).data, 'done');
  await closed;
  await assert.rejects(send('/kept', { agent }), { code: 'ECONNREFUSED' });
});
