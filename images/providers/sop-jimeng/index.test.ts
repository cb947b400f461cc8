/*
 * Takes the Jimeng functions from key text and settings through upload, task and query to the
 * picture, with one test service for the whole run. Tests line up its answers with `service.next`
 * and read what arrived from `service.requests`. Nothing here clears those requests between tests,
 * so the test that counts uploads stands before the others that upload.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import sharp from 'sharp';
import { JIMENG } from '../../../contract/service-addresses.ts';
import { traceOf } from '../../../platform/failure.ts';
import { nativeImage } from '../../../platform/images.ts';
import { type Answer, type ImageService, openImageService } from '../../../tests/setup/image-service.ts';
import { isWellSigned } from '../../../tests/setup/signed-request.ts';
import { LARGEST } from '../largest-answers.ts';
import {
  body,
  config,
  queried,
  queryTask,
  readCredential,
  signed,
  submitted,
  uploadReferences,
} from './index.ts';
import { makeStorageClient } from './storage-client.ts';

const SECRETS = ['visual-id', 'visual-secret', 'storage-id', 'storage-secret'];
/**
 * The two pairs differ, so a request signed with the wrong one is noticed. `SECRETS` must list the
 * same values, or `saysOnly` would miss a leak.
 */
const credential = readCredential(
  JSON.stringify({
    access_key_id: 'visual-id',
    secret_access_key: 'visual-secret',
    storage_access_key_id: 'storage-id',
    storage_secret_access_key: 'storage-secret',
  }),
);
const profile = config({ storage_bucket: 'sellers-photos', storage_region: 'cn-beijing' });

let service: ImageService;
before(async () => {
  service = await openImageService();
});
after(() => service.close());

test('requests have the signatures that the services expect', async t => {
  const at = new Date('2026-12-30T12:00:00Z');
  const keys = { access_key_id: 'AK', secret_access_key: 'SK' };
  const { headers } = signed(JIMENG.query, { req_key: 'x' }, keys, at);
  assert.equal(
    headers.Authorization,
    'HMAC-SHA256 Credential=AK/20261230/cn-north-1/cv/request, SignedHeaders=host;x-content-sha256;x-date, Signature=b696be5b416378713e36bd030540978f93bfd4471e552f757d05310dcd6f407f',
  );

  // `signed` is given its time, but the storage client reads the clock for each request. With the
  // clock held, its signatures can be compared with fixed ones.
  t.mock.timers.enable({ apis: ['Date'], now: at });
  const sent: unknown[] = [];
  const storage = makeStorageClient({
    bucket: 'buck',
    region: 'cn-beijing',
    keyId: 'AK',
    secret: 'SK',
    // Keeps only the signature. An empty `Response` has status 200, which `exists` takes as a yes.
    transport: async (_, { headers } = {}) => {
      sent.push(new Headers(headers).get('authorization')?.split('Signature=')[1]);
      return new Response();
    },
  });
  await storage.exists('a/b');
  assert.deepEqual(sent, ['543d3f8d979a78b0ea7f4a475a3bd5b7cc2b332ca28a6729de8accbcb025245b']);
  // The seconds are part of the signed query, so another duration gives another signature. The
  // signature itself is added last, as it can't cover itself.
  assert.match(
    storage.link('a/b', 43_200),
    /^https:\/\/buck\.tos-cn-beijing\.volces\.com\/a\/b\?.*Signature=450f7892fc2cc08e3873521ed3b97d1dd8f2c9acd715c773ae6d64fc25001050$/,
  );
});

test('photos become a picture, and are stored only once', async () => {
  const photos = [await photo('png', 60, 40), await photo('jpeg', 40, 60)];
  // The blank and the brackets test the encoding: the path has `plan%20%281%29`, while
  // `encodeURIComponent` alone would leave the brackets as they are.
  const urls = await uploadReferences({ id: 'plan (1)', profile, photos }, credential);
  const put = () => service.requests.storage.filter(({ method }) => method === 'PUT');
  assert.deepEqual(
    put().map(({ headers }) => headers['content-type']),
    ['image/png', 'image/jpeg'],
  );
  const again = await uploadReferences({ id: 'plan (1)', profile, photos }, credential);
  // Only paths are compared, because the query of a link has the time of signing. The path ends
  // with the plan and the digest of the photo, so the same photo in the same plan is found again
  // and no second `PUT` follows.
  const paths = (links: string[]) => links.map(link => new URL(link).pathname);
  assert.deepEqual(paths(again), paths(urls));
  assert.equal(put().length, 2);

  const { url, ...request } = signed(JIMENG.submit, body('木桌', { kind: 'detail' }, urls), credential);
  const task = submitted(await (await fetch(url, { method: 'POST', ...request })).json());
  const ask = () => queryTask(String(task), credential);
  assert.deepEqual(await ask(), { status: 'in_queue', done: false });
  assert.deepEqual(await ask(), { status: 'generating', done: false });
  const answer = await ask();
  assert(answer.done);
  const picture = await fetch(answer.response.data[0].url);
  const { width, height } = await nativeImage.size(await picture.bytes());
  // The size belongs to the kind `detail` in the request above; 1776 to 2368 is 3 to 4.
  assert.deepEqual([width, height], [1776, 2368]);

  const { tasks, storage } = service.requests;
  assert(tasks.every(request => isWellSigned(request, 'visual-secret')));
  assert(storage.every(request => isWellSigned(request, 'storage-secret')));
});

test('a query without a clear answer says why, and never shows a key', async t => {
  // The limit is lowered for this test only; `t.mock` restores it afterwards.
  t.mock.property(LARGEST, 'taskReply', 1000);
  // A redirect must end like a broken connection. If it were followed, a signed request would go
  // on to another host.
  const answers: [Answer, RegExp][] = [
    ['break-off', /没有答复/],
    [{ status: 302, headers: { Location: 'https://elsewhere.example/' } }, /没有答复/],
    [{ status: 401 }, /^即梦接口返回 HTTP 401/],
    ['flood', /无法读取/],
    [{ body: '<html>' }, /无法读取/],
  ];
  for (const [answer, message] of answers) {
    service.next('tasks', answer);
    await assert.rejects(queryTask('t1', credential), saysOnly(message));
  }
  assert.equal(service.requests.foreign.length, 0);
});

test('only a reply that tells everything is a task or a picture', () => {
  const reply = (data: object, code = 10_000) => ({ code, request_id: 'r1', data });
  assert.equal(submitted(reply({ task_id: 't1' })), 't1');
  // A blank id counts as none, and a good id doesn't help when the code is another than 10_000.
  for (const other of [reply({ task_id: ' ' }), reply({ task_id: 't1' }, 50_411), []])
    assert.equal(submitted(other), undefined);

  const done = (...image_urls: unknown[]) => reply({ status: 'done', image_urls });
  // Exactly one address is accepted, as text, with `https` and without a user name. The last case
  // has the right protocol, so checking that alone wouldn't refuse it.
  const refused: [unknown, RegExp][] = [
    [null, /服务码 缺失/],
    [reply({ status: 'paused' }), /任务状态/],
    [done(), /唯一一张图片/],
    [done('https://a.example/1', 'https://a.example/2'), /唯一一张图片/],
    [done({ url: 'https://a.example/1' }), /唯一一张图片/],
    [done('picture'), /图片地址无效/],
    [done('http://a.example/1'), /图片地址无效/],
    [done('https://user@a.example/1'), /图片地址无效/],
  ];
  for (const [answer, message] of refused) assert.throws(() => queried(answer), message);
  // An expired task may have been charged, so its code is the one that forbids sending the request
  // again by itself.
  assert.throws(() => queried(reply({ status: 'expired' })), { code: 'PROVIDER_OUTCOME_UNKNOWN' });
});

test('an upload is settled by what the storage has', async t => {
  t.mock.property(LARGEST, 'reference', 1000);
  const single = await photo('png', 20, 20);
  const stored = { body: single };
  // The answers follow the order of the requests: `HEAD`, `PUT` if nothing is there, `HEAD` again
  // if the `PUT` failed, then `GET` to compare the digest. In the first row 404 leads to the
  // upload, 409 to the second look, `{}` says that the photo is there, and `stored` has the same
  // bytes. In the row with `another photo` the first `HEAD` finds an object, so nothing is
  // uploaded and the comparison fails.
  const steps: [Answer[], RegExp | undefined][] = [
    // Another attempt was faster, or the answer was lost.
    [[{ status: 404 }, { status: 409 }, {}, stored], undefined],
    [[{ status: 404 }, 'break-off', {}, stored], undefined],
    [[{ status: 404 }, 'break-off', { status: 404 }], /^参考图上传结果待核对，保留相同对象路径，未调用模型/],
    [[{ status: 404 }, { status: 403 }, { status: 404 }], /^参考图上传结果待核对.*：存储访问被拒绝/],
    [[{ status: 403 }], /：存储访问被拒绝，请检查桶权限与区域；未调用模型/],
    [[{ status: 500 }], /HTTP 500，请稍后再试；未调用模型/],
    [['break-off'], /：存储网络连接失败，请检查网络与区域；未调用模型/],
    [[{}, { body: 'another photo' }], /不一致.*未调用模型/],
    [[{}, 'flood'], /过大/],
  ];
  for (const [index, [answers, message]] of steps.entries()) {
    // The id is part of the path, so no step finds the photo of another.
    const job = { id: `plan-${index}`, profile, photos: [single] };
    service.next('storage', ...answers);
    if (message) await assert.rejects(uploadReferences(job, credential), saysOnly(message));
    else assert.equal((await uploadReferences(job, credential)).length, 1);
  }
});

test('a channel needs a bucket in a region, and keeps the place of its photos', () => {
  const region = 'cn-hong-kong-2';
  const saved = config({ storage_bucket: 'abc', storage_region: region });
  // A saved namespace is kept; without one, `config` draws a random one, and photos stored earlier
  // would no longer be found.
  assert.deepEqual(config({ storage_bucket: 'abc', storage_region: region }, saved), saved);
  const other = config({ storage_bucket: 'abc', storage_region: region });
  assert.notEqual(other.storage_namespace, saved.storage_namespace);
  // `ab` is one character too short. `bucketname` fits the pattern, but is refused as the example
  // bucket. Dots and slashes would change the host that photos are sent to.
  for (const [storage_bucket, storage_region] of [
    ['ab', region],
    ['-abc', region],
    ['a.example/', region],
    [undefined, region],
    ['bucketname', region],
    ['abc', 'us-east'],
    ['abc', 'cn-beijing.example/'],
    ['abc', undefined],
  ])
    assert.throws(() => config({ storage_bucket, storage_region }), /存储桶/);
});

test('a prompt is never cut, and keys that can not be sent are refused without showing them', () => {
  // This character takes two UTF-16 units, so the prompt has a `length` of 1600 and still counts
  // as 800.
  assert.deepEqual(body('𠮷'.repeat(800), { kind: 'main' }), {
    req_key: JIMENG.model,
    prompt: '𠮷'.repeat(800),
    width: 2048,
    height: 2048,
    force_single: true,
  });
  for (const prompt of ['', '字'.repeat(801)]) assert.throws(() => body(prompt, {}), /超过800字符/);

  const pair = { access_key_id: 'visual-id', secret_access_key: 'visual-secret' };
  // The first text isn't JSON, and the error of `JSON.parse` may quote its input, so it must not
  // become a cause. In the last one the empty secret is dropped, which leaves half a storage pair.
  for (const text of [
    'visual-secret',
    '["visual-secret"]',
    JSON.stringify({ ...pair, secret_access_key: '' }),
    JSON.stringify({ ...pair, access_key_id: 'visual-id\n' }),
    JSON.stringify({ ...pair, storage_access_key_id: 'storage-id', storage_secret_access_key: '' }),
  ])
    assert.throws(() => readCredential(text), saysOnly(/^即梦密钥不完整或格式无效/));
});

/** Checks the message of an error, and that neither it nor its causes show a key. */
function saysOnly(message: RegExp) {
  // `assert.throws` and `assert.rejects` accept the error only if this function returns `true`.
  return (error: Error) => {
    assert.match(error.message, message);
    for (const secret of SECRETS) assert(!traceOf(error).includes(secret), traceOf(error));
    return true;
  };
}

function photo(format: 'png' | 'jpeg', width: number, height: number): Promise<Buffer> {
  return sharp({ create: { width, height, channels: 3, background: '#a07040' } })
    .toFormat(format)
    .toBuffer();
}
