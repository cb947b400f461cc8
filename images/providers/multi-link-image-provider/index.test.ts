import assert from 'node:assert/strict';
import { cpSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import sharp from 'sharp';
import { BUILTIN_IMAGE_PROFILE, type ImageProfile } from '../../../contract/image-profiles.ts';
import { ARK } from '../../../contract/services.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { nativeImage } from '../../../platform/images.ts';
import { encryptWithoutPowerShell } from '../../../platform/test-system.ts';
import { type Answer, type ImageService, openImageService } from '../../../tests/setup/image-service.ts';
import { openChannels } from '../../channels/index.ts';
import { createProduction, type ProductionOptions } from './index.ts';
import type { ImageRequest, Reference } from './request.ts';

encryptWithoutPowerShell();
const folder = mkdtempSync(join(tmpdir(), 'engine-'));
process.env.XDG_CONFIG_HOME = join(folder, 'user');

let service: ImageService;
let picture: Buffer;
before(async () => {
  service = await openImageService();
  picture = await drawn('#123456');
});
after(async () => {
  await service.close();
  rmSync(folder, { recursive: true, force: true });
});

const FLASH = { protocol: 'ark_seedream_5_flash', base_url: ARK.address, model: ARK.imagesModel };
const OWN: ImageProfile = { ...FLASH, id: 'own', name: '我的', revision: 1, saved_at: '2026-01-02' };
const BUILTIN: ImageProfile = { ...FLASH, id: BUILTIN_IMAGE_PROFILE, name: '系统内置' };

function drawn(background: string, side = 40): Promise<Buffer> {
  return sharp({ create: { width: side, height: side, channels: 3, background } })
    .png()
    .toBuffer();
}

/** The answer with the picture itself. */
function inline(bytes: Uint8Array = picture): Answer {
  return { body: { data: [{ b64_json: Buffer.from(bytes).toString('base64') }] } };
}

async function setup(options: Partial<ProductionOptions> = {}) {
  const root = mkdtempSync(join(folder, 'root-'));
  const state = join(root, 'runtime');
  const channels = openChannels({ root, state });
  const saved = (...list: ImageProfile[]) => channels.change(async () => list);
  await channels.storeKey(OWN.id, 'own-key');
  await saved(OWN);
  const photo = join(root, 'photo.png');
  writeFileSync(photo, picture);
  const order: ImageRequest = {
    request_id: 'one',
    link_id: 'single',
    prompt: '白底图',
    references: [{ asset_id: 'photo', path: photo, sha256: bytesDigest(picture) }],
  };
  const open = (more: Partial<ProductionOptions> = {}) =>
    createProduction({ root, state, channels, imageDecoder: nativeImage, ...options, ...more });
  return { root, state, channels, saved, photo, order, open, engine: open() };
}

/** How many requests the services get while this is done. */
async function counted(work: () => Promise<unknown>): Promise<{ images: number; downloads: number }> {
  const { images, downloads } = service.requests;
  const before = [images.length, downloads.length] as const;
  await work();
  return { images: images.length - before[0], downloads: downloads.length - before[1] };
}

test('an image is paid and fetched once, however often and by whom it is asked for', async () => {
  const { order, open, engine } = await setup();
  const results: unknown[] = [];
  const requests = await counted(async () => {
    results.push(...(await Promise.all([engine.generate(order), open().generate(order)])));
    results.push(await open().generate({ ...order, query_only: true }));
  });
  assert.deepEqual(requests, { images: 1, downloads: 1 });
  assert.deepEqual(results[1], results[0]);
  assert.deepEqual(results[2], results[0]);
  await assert.rejects(engine.generate({ ...order, prompt: '场景图' }), /同request_id绑定内容发生变化/);
});

test('each answer has one meaning: charged or not, and whether the request can be sent again', async t => {
  const refused = (status: number, code = 'Reason!') => ({ status, body: { error: { code } } });
  const rejected = { code: 'PROVIDER_REJECTED', state: 'rejected', again: 0 };
  const unknown = { code: 'PROVIDER_RESULT_UNKNOWN', state: 'unknown', again: 0 };
  const unusable = { code: 'PROVIDER_OUTCOME_UNKNOWN', state: 'unknown', again: 0 };
  const cases: [Answer, { code: string; state: string; again: number }, RegExp][] = [
    [refused(400), rejected, /^Seedream HTTP 400 Reason：/],
    [refused(401), rejected, /^Seedream HTTP 401 Reason：密钥被拒绝/],
    [refused(403), rejected, /密钥被拒绝，请核对模型访问权限/],
    [refused(404), rejected, /HTTP 404/],
    [refused(422), rejected, /HTTP 422/],
    [
      refused(429),
      { code: 'PROVIDER_RATE_LIMITED', state: 'rate_limited', again: 1 },
      /请核对余额或请求频率/,
    ],
    [refused(500), unknown, /HTTP 500 Reason，结果未知，请核对原请求，不自动重提/],
    [{ status: 302, headers: { Location: `${ARK.address}/elsewhere` } }, unknown, /结果未知/],
    ['break-off', unknown, /结果未知/],
    ['flood', unknown, /过大.*结果未知/],
    [{ body: '<html>' }, unknown, /无法读取，结果未知/],
    [{ body: { data: [] } }, unusable, /没有返回图片/],
    [inline(Buffer.from('broken')), { ...unusable, state: 'answered' }, /图片响应无法解码/],
    ['hang', unknown, /请求超时，结果未知/],
    ['hang-halfway', unknown, /请求超时，结果未知/],
  ];
  const { order, open } = await setup();
  const timeout = AbortSignal.timeout;
  t.mock.method(AbortSignal, 'timeout', (ms: number) => timeout.call(AbortSignal, ms / 500));
  for (const [index, [answer, { code, state, again }, message]] of cases.entries()) {
    const request = { ...order, request_id: `answer-${index}` };
    service.next('images', answer);
    await assert.rejects(open().generate(request), { code, message });
    assert.equal((await open().outcome(request.request_id)).state, state, String(message));
    const repeated = await counted(() =>
      open()
        .generate(request)
        .catch(() => {}),
    );
    assert.equal(repeated.images, again, String(message));
  }
});

test('after a crash at any step, the image is finished if its answer is known, and never paid twice', async () => {
  const { root, state, order, open } = await setup();
  const crashed: string[] = [];
  const crash = () => {
    const left = mkdtempSync(join(root, 'crashed-'));
    cpSync(state, left, { recursive: true });
    crashed.push(left);
  };
  await open({
    onEvent: crash,
    async request(url, options) {
      crash();
      const response = await fetch(url, options);
      crash();
      return response;
    },
  }).generate(order);
  crash();
  crash();
  writeFileSync(join(String(crashed.at(-1)), 'image-connector/assets/one.png'), picture.subarray(0, 60));

  const expected = [
    ['before the record', 'none', { images: 1, downloads: 1 }],
    ['before the request', 'unknown', { images: 0, downloads: 0 }],
    ['before the answer is recorded', 'unknown', { images: 0, downloads: 0 }],
    ['with the answer', 'answered', { images: 0, downloads: 1 }],
    ['before the picture is fetched', 'answered', { images: 0, downloads: 1 }],
    ['before the picture is stored', 'answered', { images: 0, downloads: 1 }],
    ['with the picture', 'answered', { images: 0, downloads: 0 }],
    ['with a broken picture', 'answered', { images: 0, downloads: 1 }],
  ] as const;
  assert.equal(crashed.length, expected.length);
  for (const [index, [step, outcome, requests]] of expected.entries()) {
    const engine = open({ state: crashed[index] });
    assert.deepEqual(await engine.outcome('one'), { state: outcome }, step);
    const result = engine.generate(order);
    const made = await counted(() => result.catch(() => {}));
    assert.deepEqual(made, requests, step);
    if (outcome === 'unknown') await assert.rejects(result, { code: 'PROVIDER_OUTCOME_UNKNOWN' }, step);
    else assert.equal(bytesDigest(readFileSync((await result).path)), (await result).sha256, step);
  }
});

test('a paid answer that can not be recorded still becomes the picture, and is recorded later', async () => {
  const { saved, order, open, state } = await setup();
  let writes = 0;
  let full = true;
  const credential = {
    async encrypt(text: string): Promise<Buffer> {
      writes += 1;
      if (full && writes > 1) throw new Error('disk full');
      return Buffer.from(text);
    },
    decrypt: async (bytes: Uint8Array) => String(bytes),
  };
  const recorded = () => JSON.parse(readFileSync(join(state, 'cache/image-requests/one.dpapi'), 'utf8'));

  service.next('images', { body: { data: [{ url: 'https://elsewhere.example/picture.png' }] } });
  await assert.rejects(open({ credential }).generate(order), {
    code: 'PROVIDER_IMAGE_PENDING',
    message: /域名未获准.*elsewhere\.example/,
  });
  assert.equal(recorded().state, 'submitting');

  await saved({ ...OWN, revision: 2, download_hosts: ['elsewhere.example'] });
  service.next('foreign', { body: picture });
  const { sha256 } = await open({ credential }).generate(order);
  assert.equal(sha256, bytesDigest(picture));
  full = false;
  assert.deepEqual(await open({ credential }).outcome('one'), { state: 'answered' });
  assert.equal(recorded().response.data.length, 1);
});

test('what is wrong before anything is sent costs nothing, and is told', async () => {
  const { root, saved, channels, photo, order, open } = await setup();
  const outside = join(folder, 'outside.png');
  const link = join(root, 'link.png');
  const folderLink = join(root, 'folder');
  writeFileSync(outside, picture);
  symlinkSync(outside, link);
  symlinkSync(folder, folderLink, 'junction');
  const text = join(root, 'text.png');
  writeFileSync(text, 'text');
  const [reference] = order.references as [Reference];
  const from = (path: string, sha256 = reference.sha256) => ({
    references: [{ ...reference, path, sha256 }],
  });
  const list = (length: number) =>
    Array.from({ length }, (_, index) => ({ ...reference, asset_id: `${index}` }));
  const not = 'PROVIDER_NOT_SUBMITTED';
  const channel = 'BUILTIN_CHANNEL_UNAVAILABLE';

  await channels.storeKey('broken-key', 'secret\nkey');
  await saved(
    OWN,
    { ...OWN, id: 'elsewhere', base_url: 'https://elsewhere.example/api/v3' },
    { ...OWN, id: 'broken-key' },
    { ...OWN, id: 'no-key' },
    { ...OWN, id: 'off', enabled: false },
    { ...OWN, id: 'tasks', protocol: 'jimeng46_cv' },
  );
  const cases: [Partial<ImageRequest>, code: string, RegExp][] = [
    [from(outside), not, /^参考图路径不在受管目录$/],
    [from('photo.png'), not, /^参考图必须使用绝对受管路径$/],
    [from(link), not, /^拒绝读取符号链接参考图$/],
    [from(join(folderLink, 'outside.png')), not, /^拒绝读取符号链接参考图$/],
    [from(photo, '0'.repeat(64)), not, /参考图已改变/],
    [from(text, bytesDigest(readFileSync(text))), not, /损坏/],
    [{ references: [] }, not, /没有参考图/],
    [
      { references: list(11), selected_reference_ids: list(11).map(one => one.asset_id) },
      not,
      /超过provider上限/,
    ],
    [{ prompt: ' ' }, not, /提示词/],
    [{ request_id: '../one' }, not, /编号/],
    [{ request_id: 'one.' }, not, /编号/],
    [{ profile_id: 'elsewhere' }, channel, /不是官方/],
    [{ profile_id: 'broken-key' }, channel, /密钥格式无效/],
    [{ profile_id: 'no-key' }, channel, /没有密钥/],
    [{ profile_id: 'off' }, channel, /停用/],
    [{ profile_id: 'tasks' }, channel, /换一个渠道/],
    [{ query_only: true }, 'PROVIDER_OUTCOME_UNKNOWN', /^原图片请求没有可核验缓存，禁止提交$/],
  ];
  const requests = await counted(async () => {
    for (const [change, code, message] of cases)
      await assert.rejects(open().generate({ ...order, ...change }), { code, message });
  });
  assert.deepEqual(requests, { images: 0, downloads: 0 });
  assert.deepEqual(await open().outcome('one'), { state: 'none' });
  await open().generate(order);
});
