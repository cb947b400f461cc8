/*
 * Drives the image engine from order to picture against a test service, with real files, records
 * and keys in a temporary folder. A test takes its own root, channels and order from setup, queues
 * the next answers of the service, runs orders and compares errors, outcomes and numbers of
 * requests. The service is shared and its lists of requests keep growing, so requests are counted
 * as differences, and a queued answer has to be used up before the next case. Another engine over
 * the same state plays a second caller or a restart.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { cpSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { setGlobalProxyFromEnv } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import sharp from 'sharp';
import { BUILTIN_IMAGE_PROFILE, type ImageProfile } from '../../../contract/images/channels.ts';
import { ARK } from '../../../contract/service-addresses.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { nativeImage } from '../../../platform/images.ts';
import { encryptWithoutPowerShell, noLinks } from '../../../platform/test-system.ts';
import {
  type Answer,
  type ImageService,
  openImageService,
  type Service,
} from '../../../tests/setup/image-service.ts';
import { openChannels } from '../../channels/index.ts';
import { LARGEST } from '../largest-answers.ts';
import { ProviderError } from '../provider-error.ts';
import { createProduction, type ProductionOptions } from './index.ts';
import type { ImageRequest, Reference } from './order-types.ts';

encryptWithoutPowerShell();
const folder = mkdtempSync(join(tmpdir(), 'engine-'));
// Settings that follow this variable land in the temporary folder too, and are removed with it at
// the end.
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
/**
 * The date matters where several channels compete: a channel saved later is preferred to this one
 * when the order names none.
 */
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

/**
 * Gives a test a root of its own, so that records, keys and channels of different tests never meet
 * and all of them can use the request_id "one". The options given here hold for each engine that
 * is opened, and those given to open replace them for one engine.
 */
async function setup(options: Partial<ProductionOptions> = {}) {
  const root = mkdtempSync(join(folder, 'root-'));
  const state = join(root, 'runtime');
  const channels = openChannels({ root, state });
  // Replaces the whole list of channels, so calling it without arguments leaves none.
  const saved = (...list: ImageProfile[]) => channels.change(async () => list);
  await channels.storeKey(OWN.id, 'own-key');
  await saved(OWN);
  const photo = join(root, 'photo.png');
  writeFileSync(photo, picture);
  // The digest is that of the photo on disk. A test that swaps the file must pass the matching
  // digest, or the order fails for the digest and not for what the test is about.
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

/**
 * Returns a function that sets the next answer of a service. When it never comes, or not whole, the time limit passes soon
 * after the service has taken the request. Until then, this machine may be as slow as it likes.
 */
function planAnswers(t: TestContext): (name: Service, answer: Answer) => void {
  // The signal is looked up at each call of AbortSignal.timeout, so a request gets the controller
  // that is current when it starts. An aborted controller stays aborted, so it has to be replaced
  // at once, or the next request would time out before it is sent.
  let limit = new AbortController();
  t.mock.method(AbortSignal, 'timeout', () => limit.signal);
  return (name, answer) => {
    // Has to be read before the request goes out: with two requests noted so far, the limit ends
    // only after the third has been taken.
    const count = service.requests[name].length + 1;
    service.next(name, answer);
    if (answer !== 'hang' && answer !== 'hang-halfway') return;
    void service.taken(name, count).then(async () => {
      await pause(100);
      limit.abort(new DOMException('', 'TimeoutError'));
      limit = new AbortController();
    });
  };
}

/** How many requests the services get while this is done. */
async function counted(work: () => Promise<unknown>): Promise<{ images: number; downloads: number }> {
  // Keeps the two arrays and compares their lengths before and after, which relies on the service
  // appending to them. When the work rejects, so does this function, so callers catch the failures
  // they expect inside the work.
  const { images, downloads } = service.requests;
  const before = [images.length, downloads.length] as const;
  await work();
  return { images: images.length - before[0], downloads: downloads.length - before[1] };
}

// Two engines get the same order at the same moment, and a third one only queries it afterwards.
// All three must return the same result from a single request and a single download.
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
  // A request_id is bound to its content. The same id with another prompt is an error, and must
  // not return the picture of the first prompt.
  await assert.rejects(engine.generate({ ...order, prompt: '场景图' }), /同request_id绑定内容发生变化/);
});

test('each answer has one meaning: charged or not, and whether the request can be sent again', async t => {
  // The code is shortened before it is shown: "Reason!" arrives as "Reason". In the case "Wrong:
  // own-key", the pattern wants the full-width colon right after "Wrong", so the key that the
  // service repeats must not follow there.
  const refused = (status: number, code = 'Reason!') => ({ status, body: { error: { code } } });
  // The number in again tells how many image requests a second attempt with the same order sends.
  // It is 0 even after a certain refusal, so only the busy answer leaves the same request_id open
  // for another try.
  const rejected = { code: 'PROVIDER_REJECTED', state: 'rejected', again: 0 };
  const unknown = { code: 'PROVIDER_RESULT_UNKNOWN', state: 'unknown', again: 0 };
  // The service did answer here, but without a usable picture. An empty list leaves the state
  // unknown, while image data that can not be decoded counts as an answer, which is why that case
  // changes the state to answered.
  const unusable = { code: 'PROVIDER_OUTCOME_UNKNOWN', state: 'unknown', again: 0 };
  const cases: [Answer, { code: string; state: string; again: number }, RegExp][] = [
    [refused(400), rejected, /^Seedream HTTP 400 Reason：/],
    [refused(401), rejected, /^Seedream HTTP 401 Reason：密钥被拒绝/],
    [refused(401, 'Wrong: own-key'), rejected, /^Seedream HTTP 401 Wrong：/],
    [refused(403), rejected, /密钥被拒绝，请核对模型访问权限/],
    [refused(403, 'AccountOverdueError'), rejected, /密钥被拒绝.*充值/],
    [refused(404), rejected, /HTTP 404/],
    [refused(404, 'ModelNotOpen'), rejected, /密钥被拒绝：模型“doubao-seedream-5-0-flash-260915”.*开通管理/],
    [refused(404, 'InvalidEndpointOrModel.NotFound'), rejected, /密钥被拒绝.*开通管理/],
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
  const planned = planAnswers(t);
  // Lowers the limit so that the flood soon passes it. The other answers of this test have to stay
  // below it.
  t.mock.property(LARGEST, 'answer', 1000);
  for (const [index, [answer, { code, state, again }, message]] of cases.entries()) {
    // Each case needs its own id, because the outcome of one request would otherwise decide the
    // next.
    const request = { ...order, request_id: `answer-${index}` };
    planned('images', answer);
    await assert.rejects(open().generate(request), { code, message });
    assert.equal((await open().outcome(request.request_id)).state, state, String(message));
    // Errors are swallowed here, since only the number of requests counts. After the busy answer,
    // the second attempt is really sent and gets the usual answer of the service.
    const repeated = await counted(() =>
      open()
        .generate(request)
        .catch(() => {}),
    );
    assert.equal(repeated.images, again, String(message));
  }
});

// One order runs through without trouble, while the state folder is copied at each step. Each copy
// is what a crash at that moment would leave, and a new engine then continues from it.
test('after a crash at any step, the image is finished if its answer is known, and never paid twice', async () => {
  const { root, state, order, open } = await setup();
  const crashed: string[] = [];
  // Copies go beside the state folder and not into it, so that a later copy does not contain the
  // earlier ones.
  const crash = () => {
    const left = mkdtempSync(join(root, 'crashed-'));
    cpSync(state, left, { recursive: true });
    crashed.push(left);
  };
  await open({
    onEvent: crash,
    // Both the order and the download of the picture pass through here. Each gives one copy before
    // it is sent and one after its response has come, which makes four of the eight copies; the
    // two events and the two calls below give the rest.
    async request(url, options) {
      crash();
      const response = await fetch(url, options);
      crash();
      return response;
    },
  }).generate(order);
  crash();
  crash();
  // The last copy gets a picture cut off after 60 bytes. Its record is whole, so the picture has
  // to be noticed as broken and fetched again, without another image request.
  writeFileSync(join(String(crashed.at(-1)), 'image-connector/assets/one.png'), picture.subarray(0, 60));

  // The rows stand in the order in which the copies were made. The dividing line is the record:
  // without one the order may be sent, with one but no answer it is never sent again, and with an
  // answer only the picture is fetched.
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
  // Copies and rows are matched by index alone, so one step more or less would compare each later
  // copy with the wrong row.
  assert.equal(crashed.length, expected.length);
  for (const [index, [step, outcome, requests]] of expected.entries()) {
    const engine = open({ state: crashed[index] });
    assert.deepEqual(await engine.outcome('one'), { state: outcome }, step);
    // The promise is used twice. It is first caught inside the count, so that a rejection does not
    // go unhandled, and its result or error is examined afterwards without a second call.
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
  // Stores records as plain text, so that the test can read them. The first write, which notes
  // that the request is being sent, succeeds; each later one fails for as long as full is true.
  // The counter is shared by all engines that get this object.
  const credential = {
    async encrypt(text: string): Promise<Buffer> {
      writes += 1;
      if (full && writes > 1) throw new Error('disk full');
      return Buffer.from(text);
    },
    decrypt: async (bytes: Uint8Array) => String(bytes),
  };
  const recorded = () => JSON.parse(readFileSync(join(state, 'image-connector/requests/one.dpapi'), 'utf8'));

  // The answer arrives but its host is not allowed yet, so the picture is still missing when the
  // record can not be written.
  service.next('images', { body: { data: [{ url: 'https://elsewhere.example/picture.png' }] } });
  await assert.rejects(open({ credential }).generate(order), {
    code: 'PROVIDER_IMAGE_PENDING',
    message: /域名未获准.*elsewhere\.example/,
  });
  // The record on disk has not learned of the answer. Even so, the next engine over this state has
  // to finish the picture once the seller has allowed the host.
  assert.equal(recorded().state, 'submitting');

  await saved({ ...OWN, revision: 2, download_hosts: ['elsewhere.example'] });
  service.next('foreign', { body: picture });
  const { sha256 } = await open({ credential }).generate(order);
  assert.equal(sha256, bytesDigest(picture));
  // As it is after a restart: the record knows of no answer, but the picture is there.
  const restarted = join(state, 'restarted');
  cpSync(join(state, 'image-connector'), join(restarted, 'image-connector'), { recursive: true });
  assert.equal((await open({ credential, state: restarted }).generate(order)).sha256, sha256);

  // Asking for the outcome is the only call between the disk having room again and the record
  // holding the answer, so that call must be enough to get it written.
  full = false;
  assert.deepEqual(await open({ credential }).outcome('one'), { state: 'answered' });
  assert.equal(recorded().response.data.length, 1);
});

// Most cases use the same request_id. That the last order still works shows that none of the
// failures before it has used up the id or bound it to other content.
test('what is wrong before anything is sent costs nothing, and is told', async () => {
  const { root, saved, channels, photo, order, open } = await setup();
  const outside = join(folder, 'outside.png');
  writeFileSync(outside, picture);
  // Has the name of a picture and is passed with its true digest, so only decoding it can reveal
  // the problem.
  const text = join(root, 'text.png');
  writeFileSync(text, 'text');
  const [reference] = order.references as [Reference];
  const from = (path: string, sha256 = reference.sha256) => ({
    references: [{ ...reference, path, sha256 }],
  });
  // Eleven references to the same file under different ids. They are also selected by id in the
  // case below, because without a selection only the first ten would be taken and no limit would
  // be passed.
  const list = (length: number) =>
    Array.from({ length }, (_, index) => ({ ...reference, asset_id: `${index}` }));
  const not = 'PROVIDER_NOT_SUBMITTED';
  const channel = 'BUILTIN_CHANNEL_UNAVAILABLE';

  // The line break makes the key invalid although it is stored and not empty, which separates this
  // case from the channel without a key.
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
    [from(photo, '0'.repeat(64)), not, /图片被改动或删除了/],
    [from(text, bytesDigest(readFileSync(text))), not, /损坏/],
    [{ references: [] }, not, /没有参考图/],
    [
      { references: list(11), selected_reference_ids: list(11).map(one => one.asset_id) },
      not,
      /超过provider上限/,
    ],
    [{ prompt: ' ' }, not, /制作要求/],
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

// Path and digest are right in both cases, so the link is the only reason to refuse. One link is
// the file itself, the other a folder above it, whose files seem to lie inside the root.
test('a photo behind a link is never sent', { skip: noLinks }, async () => {
  const { root, order, open } = await setup();
  const outside = join(folder, 'linked.png');
  writeFileSync(outside, picture);
  symlinkSync(outside, join(root, 'link.png'));
  // The type matters on Windows only, where a junction needs no special rights; other systems
  // ignore it.
  symlinkSync(folder, join(root, 'folder'), 'junction');
  const requests = await counted(async () => {
    for (const path of ['link.png', 'folder/linked.png']) {
      const references = [{ ...(order.references as [Reference])[0], path: join(root, path) }];
      await assert.rejects(open().generate({ ...order, references }), /拒绝读取符号链接参考图/);
    }
  });
  assert.deepEqual(requests, { images: 0, downloads: 0 });
});

test('the built-in channel has its own key and a quota, a channel of the seller its key alone', async () => {
  const { saved, channels, order, open } = await setup();
  const reserved: string[] = [];
  // The key carries the id of the channel it was asked for, so the service's list shows where a
  // key came from. The quota function returns nothing when it agrees, which counts as allowed, and
  // throws for the order "late".
  const engine = open({
    resolveProviderCredential: async ({ id }) => `key of ${id}`.replaceAll(' ', '-'),
    builtinQuota: async ({ request_id = '' }) => {
      reserved.push(request_id);
      if (request_id === 'late') throw new ProviderError('今天已用完', 'BUILTIN_QUOTA_EXCEEDED');
    },
  });
  // Returns the key that reached the service with the latest request, not the one that the engine
  // was meant to use.
  const keyFor = async (request: Partial<ImageRequest>) => {
    service.next('images', inline());
    await engine.generate({ ...order, ...request });
    return service.requests.images.at(-1)?.key;
  };

  await saved(OWN, BUILTIN, { ...OWN, id: 'newer', saved_at: '2026-01-03' });
  await channels.storeKey('newer', 'newer-key');
  assert.equal(await keyFor({ request_id: 'newest' }), 'newer-key');
  assert.equal(await keyFor({ request_id: 'named', profile_id: OWN.id }), 'own-key');
  assert.deepEqual(reserved, []);
  // With a stored key, the built-in channel becomes usable and is preferred to the seller's
  // channels when no channel is named. The stored key itself is not what the service gets: that
  // one comes from the resolver.
  await channels.storeKey(BUILTIN.id, 'installed');
  assert.equal(await keyFor({ request_id: 'built-in' }), `key-of-${BUILTIN.id}`);
  assert.deepEqual(reserved, ['built-in']);
  const late = engine.generate({ ...order, request_id: 'late' });
  assert.equal((await counted(() => late.catch(() => {}))).images, 0);
  await assert.rejects(late, { code: 'BUILTIN_QUOTA_EXCEEDED', failed_before_submit: true });
  // Nobody could allow this host.
  service.next('images', { body: { data: [{ url: 'https://elsewhere.example/picture.png' }] } });
  const lost = engine.generate({ ...order, request_id: 'lost' });
  // On a channel of the seller the same answer leaves the picture pending, since the host can
  // still be added there.
  await assert.rejects(lost, { code: 'PROVIDER_OUTCOME_UNKNOWN' });

  // Only when no stored channel can be used.
  await saved();
  const offered = { profile: { ...OWN, id: 'offered' }, secret: 'offered-key' };
  service.next('images', inline());
  await open({ resolveProfile: async () => offered }).generate({ ...order, request_id: 'offered' });
  assert.equal(service.requests.images.at(-1)?.key, 'offered-key');
  await assert.rejects(open().generate({ ...order, request_id: 'none' }), /没有启用的Seedream图片渠道/);
});

// Eleven photos are offered, one more than a request takes. The last one is 2050 pixels wide, just
// above the largest width sent, and the digests are in upper case to show that their case does not
// matter.
test('each image gets its photos as small PNG pictures', async () => {
  const { root, order, open, saved } = await setup();
  const references = await Promise.all(
    Array.from({ length: 11 }, async (_, index) => {
      const path = join(root, `${index}.jpg`);
      const bytes = await sharp(await drawn(`rgb(${index * 20}, 0, 0)`, index === 10 ? 2050 : 50))
        .jpeg()
        .toBuffer();
      writeFileSync(path, bytes);
      return { asset_id: `${index}`, path, sha256: bytesDigest(bytes).toUpperCase() };
    }),
  );
  const sent = async (change: Partial<ImageRequest>) => {
    service.next('images', inline());
    // A new id for each order, because the content changes and an id is bound to its content.
    const request_id = randomUUID();
    const { selected_reference_ids: ids } = await open().generate({
      ...order,
      references,
      request_id,
      ...change,
    });
    const { body } = await service.taken('images', service.requests.images.length);
    return { ids: ids.join(' '), image: (body as { image: string | string[] }).image };
  };
  const firstTen = '0 1 2 3 4 5 6 7 8 9';
  assert.equal((await sent({})).ids, firstTen);
  assert.equal((await sent({ slot_index: 3 })).ids, '9 10');
  // The photos keep the order of the references and not that of the selection: 7 and 2 are sent as
  // 2 and 7. When no selected id is known, the usual first ten are sent.
  assert.equal((await sent({ selected_reference_ids: ['7', '2'] })).ids, '2 7');
  assert.equal((await sent({ selected_reference_ids: ['elsewhere'] })).ids, firstTen);

  const { ids, image } = await sent({ slot_index: 2 });
  assert.equal(ids, '10');
  const [start, data] = String(image).split(',');
  assert.equal(start, 'data:image/png;base64');
  assert.equal((await sharp(Buffer.from(String(data), 'base64')).metadata()).width, 2048);

  // As a PNG with all its pixels, this one has 11 MB, and the service takes 10.
  const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const;
  // Noise hardly compresses, which is what makes the PNG so large.
  const path = join(root, 'knitted.png');
  await sharp({ create: { width: 2048, height: 2048, channels: 3, background: '#888', noise } }).toFile(path);
  const fabric = { asset_id: 'fabric', path, sha256: bytesDigest(readFileSync(path)) };
  const { length } = String((await sent({ references: [fabric] })).image);
  // Base64 turns 3 bytes into 4 characters, so 10,000,000 bytes are about 13,333,333 characters.
  // The lower bound catches a picture that was reduced far more than it had to be.
  assert(length > 5_000_000 && length < 10_000_000 * (4 / 3), String(length));

  await saved({ ...OWN, protocol: 'seedream_images_v3', model: 'earlier-model' });
  // This protocol sends a list even for a single photo. A length of 1 proves the list, as a
  // picture in a string would be far longer.
  assert.equal((await sent({ selected_reference_ids: ['1'] })).image.length, 1);
});

test('a picture is fetched only from the hosts of its service, and again until it is there', async t => {
  const { order, open } = await setup();
  const planned = planAnswers(t);
  t.mock.property(LARGEST, 'picture', 1000);
  const usual = 'https://pictures.tos-cn-beijing.volces.com/one.png';
  const pending = 'PROVIDER_IMAGE_PENDING';
  const lost = 'PROVIDER_OUTCOME_UNKNOWN';
  const missing = 'PROVIDER_IMAGE_MISSING';
  // The code tells what can still be done: pending when the host or the download may work later,
  // missing when the storage gave no usable picture, and lost when the address itself can not be
  // used. The first host only begins like an official one, and the redirect fails although it
  // leads to an allowed address.
  const cases: [url: string, Answer, code: string, RegExp][] = [
    ['https://tos-cn-beijing.volces.com.elsewhere.example/', {}, pending, /域名未获准/],
    ['http://pictures.tos-cn-beijing.volces.com/one.png', {}, lost, /必须使用HTTPS/],
    ['one.png', {}, lost, /URL无效/],
    [usual, { status: 302, headers: { Location: usual } }, pending, /^图片下载失败/],
    [usual, { status: 503 }, pending, /^图片下载失败/],
    [usual, 'hang', pending, /^图片下载失败/],
    [usual, 'hang-halfway', pending, /^图片下载失败/],
    [usual, 'break-off', pending, /^图片下载失败/],
    [usual, { status: 404 }, missing, /^图片下载失败.*没有这张图片/],
    [usual, 'flood', missing, /过大/],
    [usual, { body: '' }, missing, /大小无效/],
    [usual, { body: '<html>' }, missing, /图片响应无法解码/],
  ];
  for (const [index, [url, answer, code, message]] of cases.entries()) {
    const request = { ...order, request_id: `fetched-${index}` };
    service.next('images', { body: { data: [{ url }] } });
    // The storage is never asked for the other addresses, so an answer queued for them would be
    // left over for a later case.
    if (url === usual) planned('storage', answer);
    await assert.rejects(open().generate(request), { code, message });
    if (url !== usual) continue;
    // Whatever went wrong with the download, the next attempt must get the picture from the
    // recorded answer. A failure would reject the count, so this also checks that the order
    // succeeds.
    service.next('storage', { body: picture });
    assert.equal((await counted(() => open().generate(request))).images, 0);
  }
});

test('without a connection nothing is charged, and the same request works later, also with another prompt', async t => {
  const { order, open } = await setup();
  let said = '';
  // Reads said when data arrives, so the loop below changes the reply of the running proxy by
  // assigning to the outer variable. Port 0 lets the system choose a free port.
  const proxy = createServer(socket => socket.once('data', () => socket.end(said))).listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  const { port } = proxy.address() as AddressInfo;
  const restore = setGlobalProxyFromEnv({ HTTPS_PROXY: `http://127.0.0.1:${port}` });
  // Also registered for the end of the test, so that a failed assertion does not leave the proxy
  // set for the tests that follow.
  t.after(restore);
  const notSent = { code: 'PROVIDER_NOT_SUBMITTED', message: /没有扣费/ };
  // With the second one, the connection breaks before it is encrypted.
  for (said of ['HTTP/1.1 502 Bad Gateway\r\n\r\n', 'HTTP/1.1 200 OK\r\n\r\n'])
    await assert.rejects(open().generate(order), notSent, said);
  proxy.close();
  // Now nothing listens on the port, so the connection to the proxy itself fails.
  await assert.rejects(open().generate(order), notSent);
  restore();

  assert.deepEqual(await open().outcome('one'), { state: 'none' });
  service.next('images', inline());
  // The prompt may differ because the id is not bound to any content until a request has really
  // gone out.
  await open().generate({ ...order, prompt: '场景图' });
});

// A server error leaves the outcome unknown. A record that can not be read has to count as unknown
// too, and not as absent, or the order would be sent a second time. Giving up must work without
// reading it.
test('only the seller gives a request up, also one whose record is damaged', async () => {
  const { state, order, open, engine } = await setup();
  for (const damaged of [false, true]) {
    const request = { ...order, request_id: `given-up-${damaged}` };
    service.next('images', { status: 500 });
    await assert.rejects(engine.generate(request));
    const record = join(state, 'image-connector/requests', `${request.request_id}.dpapi`);
    if (damaged) writeFileSync(record, 'damaged');
    assert.deepEqual(await open().outcome(request.request_id), { state: 'unknown' });
    await engine.giveUp(request.request_id);
    assert.deepEqual(await open().outcome(request.request_id), { state: 'given_up' });
    const sent = await counted(() => assert.rejects(open().generate(request), /放弃/));
    assert.equal(sent.images, 0);
  }
});

test('an answer that a person brings counts once, for a request without one, and only with a picture', async () => {
  const { order, engine } = await setup();
  const answer = (image: object) => ({ response: { data: [image] } });
  const b64_json = picture.toString('base64');
  // The first request is refused for certain, the second breaks off and stays unknown. Only the
  // second may take an answer from a person.
  for (const [request_id, lost] of [['refused', { status: 400 }] as const, ['one', 'break-off'] as const]) {
    service.next('images', lost);
    await assert.rejects(engine.generate({ ...order, request_id }));
  }
  const made = await counted(async () => {
    for (const id of ['refused', 'never-sent'])
      await assert.rejects(engine.importAnswer(id, answer({ b64_json })), /没有被图片服务接收/);
    const wrong: [object, RegExp][] = [
      [{}, /没有返回图片/],
      [{ b64_json: 'AAAA' }, /无法解码/],
      [{ url: 'https://elsewhere.example/1.png' }, /信任 elsewhere\.example/],
    ];
    for (const [image, message] of wrong) {
      await assert.rejects(engine.importAnswer('one', answer(image)), message);
      // A wrong answer must leave no trace in the record, or the right one could no longer be
      // brought.
      assert.deepEqual(await engine.outcome('one'), { state: 'unknown' });
    }
    await engine.importAnswer('one', answer({ b64_json }));
    await assert.rejects(engine.importAnswer('one', answer({ b64_json })), /已经有图片服务的答复/);
    const { sha256, answered_pictures } = await engine.generate({ ...order, query_only: true });
    assert.deepEqual([sha256, answered_pictures], [bytesDigest(picture), 1]);
  });
  assert.deepEqual(made, { images: 0, downloads: 0 });
});

test('each step is told and each paid request logged, and what can not be noted is not sent', async () => {
  const { order, open, state } = await setup();
  const told: string[] = [];
  const engine = open({
    onEvent(event) {
      told.push(event.type === 'rate_limited' ? `busy ${event.rate_limit_count}` : event.type);
    },
  });
  // Its listener rejects the first event, which comes before the request is sent, so the order has
  // to stop there.
  const deaf = open({ onEvent: () => Promise.reject(new Error('the sidecar has ended')) });
  const sent = await counted(() => assert.rejects(deaf.generate(order), { code: 'PROVIDER_NOT_SUBMITTED' }));
  assert.equal(sent.images, 0);

  // Queued in this order for the three attempts that follow; the fourth call is served from the
  // recorded answer and needs none.
  service.next('images', { status: 429 }, { status: 429 }, inline());
  for (const _ of [1, 2]) await assert.rejects(engine.generate(order), { code: 'PROVIDER_RATE_LIMITED' });
  await engine.generate(order);
  await engine.generate(order);
  const whole = ['submitting', 'response_cached'];
  // The count of busy answers goes on from the record, so the second one is told as 2. The
  // repeated order tells both steps again, although nothing is sent for it.
  assert.deepEqual(told, ['submitting', 'busy 1', 'submitting', 'busy 2', ...whole, ...whole]);

  const log = readFileSync(join(state, 'image-connector/usage.jsonl'), 'utf8').trim().split('\n');
  // The time differs from run to run, so it is taken out before the last line is compared.
  const { at, ...last } = JSON.parse(String(log.at(-1)));
  assert.equal(log.length, 6);
  assert.deepEqual(last, {
    event: 'request_result',
    request_id: 'one',
    feature: 'builder.single_image',
    link_id: 'single',
    model: ARK.imagesModel,
    image_count: 1,
    status: 'success',
  });
});
