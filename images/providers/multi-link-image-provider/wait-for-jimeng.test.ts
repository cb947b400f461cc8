/*
 * Runs the whole path of a Jimeng picture, from the order to the stored file, against a local
 * image service that all tests share. Each test makes its own project folder, channel and order
 * with `setup`, queues the answers it needs with `service.next`, and then checks errors, stored
 * outcomes and the number of submissions. That number matters most: a task may be asked for many
 * times but submitted only once. Since queued answers and held tasks belong to the shared service,
 * a test has to use up or release what it has set.
 */
import assert from 'node:assert/strict';
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, type TestContext, test } from 'node:test';
import sharp from 'sharp';
import type { ImageProfile } from '../../../contract/images/channels.ts';
import { JIMENG } from '../../../contract/service-addresses.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { nativeImage } from '../../../platform/images.ts';
import { encryptWithoutPowerShell } from '../../../platform/test-system.ts';
import { holdTasks, taskReply } from '../../../tests/setup/image-answers.ts';
import { type Answer, type ImageService, openImageService } from '../../../tests/setup/image-service.ts';
import { openChannels } from '../../channels/index.ts';
import { config } from '../sop-jimeng/index.ts';
import { createProduction, type ProductionOptions } from './index.ts';
import type { ImageRequest } from './order-types.ts';
import { PATIENCE } from './wait-for-jimeng.ts';

encryptWithoutPowerShell();
const folder = mkdtempSync(join(tmpdir(), 'tasks-'));
// Set before any test opens channels, so whatever finds the user's settings through this variable
// stays in the temporary folder.
process.env.XDG_CONFIG_HOME = join(folder, 'user');

let service: ImageService;
before(async () => {
  service = await openImageService();
});
after(async () => {
  await service.close();
  rmSync(folder, { recursive: true, force: true });
});

const PENDING = { code: 'PROVIDER_IMAGE_PENDING', message: /不会再次扣费/ };
const KEYS = { access_key_id: 'seller-id', secret_access_key: 'seller-secret' };

async function setup() {
  const root = mkdtempSync(join(folder, 'root-'));
  const state = join(root, 'runtime');
  const channels = openChannels({ root, state });
  // The fields after the spread win over those of `config`. A poll interval of 10 ms is the
  // shortest that `awaitTask` accepts, which keeps the waiting short.
  const channel: ImageProfile = {
    ...config({ storage_bucket: 'photos', storage_region: 'cn-beijing' }),
    id: 'own',
    name: '即梦',
    protocol: 'jimeng46_cv',
    poll_interval_ms: 10,
  };
  await channels.storeKey(channel.id, JSON.stringify(KEYS));
  await channels.change(async () => [channel]);
  const path = join(root, 'photo.webp');
  // Neither PNG nor within 2048 pixels, so the photo must be both converted and made smaller
  // before it is sent.
  const photo = sharp({ create: { width: 6000, height: 30, channels: 3, background: '#a07040' } });
  await photo.webp().toFile(path);
  const order: ImageRequest = {
    request_id: 'one',
    plan_id: 'plan',
    slot_id: 'detail--background',
    profile_id: channel.id,
    prompt: '浅色墙面前的木桌，没有商品，没有文字',
    kind: 'detail',
    is_setting: true,
    references: [{ asset_id: 'photo', path, sha256: bytesDigest(readFileSync(path)) }],
  };
  // Each call makes a new production, by default over the same state folder, so a test can go on
  // with a request as a restarted program would.
  const open = (more: Partial<ProductionOptions> = {}) =>
    createProduction({ root, state, channels, imageDecoder: nativeImage, ...more });
  return { root, state, channels, path, order, open };
}

/** The tasks that are submitted while this is done. */
async function submissions(work: () => Promise<unknown>) {
  // Questions about tasks land in the same list as submissions. So only what `work` has added is
  // looked at, and of that only the submit action.
  const { length } = service.requests.tasks;
  await work();
  return service.requests.tasks
    .slice(length)
    .filter(({ url }) => url.searchParams.get('Action') === JIMENG.submit);
}

test('a setting is ordered once, and its photo goes to the service as a small PNG picture', async () => {
  const { state, order, open } = await setup();
  const told: string[] = [];
  const engine = open({ onEvent: event => told.push(event.type) });
  const tasks = await submissions(async () => {
    const { width, height, provider_task_id, path } = await engine.generate(order);
    assert.deepEqual([width, height], [1776, 2368]);
    assert(provider_task_id);
    // A new production with `query_only` may not send, so the same path shows that the stored
    // picture was found.
    assert.equal((await open().generate({ ...order, query_only: true })).path, path);
  });
  assert.equal(tasks.length, 1);
  assert.deepEqual(told, ['submitting', 'response_cached']);
  const [link] = Object(tasks[0]?.body).image_urls;
  const sent = await (await fetch(link)).bytes();
  // The link names the photo by the digest of its bytes, so this compares the name with what the
  // storage really holds.
  assert(link.includes(`/plan/${bytesDigest(sent)}?`));
  const { format, width } = await sharp(sent).metadata();
  assert.deepEqual([format, width], ['png', 2048]);
  const log = readFileSync(join(state, 'image-connector/usage.jsonl'), 'utf8').trim().split('\n');
  // Two lines for two calls: the second call, which only fetches, adds nothing to the log.
  assert.deepEqual(
    log.map(line => JSON.parse(line).status),
    ['started', 'success'],
  );
});

test('after a crash at any step of a task, its picture is fetched, and no task is submitted twice', async () => {
  const { root, state, order, open } = await setup();
  const crashed: { step: string; state: string }[] = [];
  // A copy of the state folder is what a program that died at this moment would leave on disk.
  const crash = (step: string) => {
    const left = mkdtempSync(join(root, 'crashed-'));
    cpSync(state, left, { recursive: true });
    crashed.push({ step, state: left });
  };
  await open({
    async request(url, options) {
      const { searchParams, host } = new URL(url);
      // Requests to the task service carry an action. Others are named by the first part of their
      // host, which for the storage is the bucket, 'photos'.
      const step = searchParams.get('Action') ?? host.split('.')[0];
      crash(`before ${step}`);
      const response = await fetch(url, options);
      crash(`after ${step}`);
      return response;
    },
  }).generate(order);
  crash('at the end');

  // Each request leaves two copies, one before and one after it. Three to the storage make 6, the
  // submission makes 2, and the four later ones make 8, or 9 with the copy at the end.
  const seen = new Map<string, number>();
  for (const { step, state } of crashed) {
    const isUpload = step.endsWith(' photos');
    // The copy after the submission counts as lost too: the service has replied, but the reply
    // isn't recorded yet.
    const isLost = step.endsWith(JIMENG.submit);
    const engine = open({ state });
    const outcome = isUpload ? 'none' : isLost ? 'unknown' : 'answered';
    // Asked before `generate`, which would change the outcome.
    assert.deepEqual(await engine.outcome('one'), { state: outcome }, step);
    const tasks = await submissions(async () => {
      if (isLost) await assert.rejects(engine.generate(order), { code: 'PROVIDER_OUTCOME_UNKNOWN' }, step);
      else await engine.generate(order);
    });
    assert.equal(tasks.length, isUpload ? 1 : 0, step);
    seen.set(outcome, (seen.get(outcome) ?? 0) + 1);
  }
  // The storage is asked for the photo, gets it, and is read. The task is asked for three times, and its picture fetched.
  assert.deepEqual(Object.fromEntries(seen), { none: 6, unknown: 2, answered: 9 });
});

test('each answer to a submission has one meaning, and no message shows a key', async () => {
  const { order, open } = await setup();
  // `code` is that of the first call, `state` is the outcome stored after it, and `again` is how
  // many tasks a second call submits. Only a rate limit leaves the request open, so only there it
  // is 1.
  const rejected = { code: 'PROVIDER_REJECTED', state: 'rejected', again: 0 };
  const unknown = { code: 'PROVIDER_RESULT_UNKNOWN', state: 'unknown', again: 0 };
  const busy = { code: 'PROVIDER_RATE_LIMITED', state: 'rate_limited', again: 1 };
  // This reply repeats the key id, and those of `refused` the secret, so the check for leaked keys
  // has something to find.
  const gateway = { Error: { Code: 'InvalidAccessKey', Message: 'seller-id is unknown' }, RequestId: 'r1' };
  const refused = (status: number, code: number) => ({ ...taskReply({}, code, 'seller-secret'), status });
  const cases: [Answer, typeof unknown, RegExp][] = [
    [refused(400, 50_412), rejected, /^即梦 HTTP 400 50412：.*没有通过图片服务的审核/],
    [{ status: 401, body: { ResponseMetadata: gateway } }, rejected, /401 InvalidAccessKey：密钥被拒绝/],
    [refused(429, 50_429), busy, /HTTP 429 50429/],
    [refused(500, 50_500), unknown, /HTTP 500 50500，结果未知/],
    [refused(200, 50_511), unknown, /没有返回任务编号，服务码 50511，结果未知/],
    [taskReply({}), unknown, /没有返回任务编号.*结果未知/],
    ['break-off', unknown, /结果未知/],
  ];
  for (const [index, [answer, { code, state, again }, message]] of cases.entries()) {
    // An id for each case, because a record left by one case would decide what happens in the
    // next.
    const request = { ...order, request_id: `answer-${index}` };
    service.next('tasks', answer);
    const error = await open()
      .generate(request)
      .catch(error => error);
    assert.deepEqual([error.code, (await open().outcome(request.request_id)).state], [code, state]);
    assert.match(error.message, message);
    // The message is added by hand, since `JSON.stringify` leaves out the message of an ordinary
    // error.
    assert(!/seller-(id|secret)/.test(JSON.stringify(error) + error.message), String(message));
    const repeated = await submissions(() =>
      open()
        .generate(request)
        .catch(() => {}),
    );
    assert.equal(repeated.length, again, String(message));
  }
});

test('a task that is not done, or can not be asked for, is fetched by the next call', async t => {
  const { order, open, channels } = await setup();
  // Registered before the tasks are held, so a failure in this test doesn't leave them held for
  // the next ones.
  t.after(() => holdTasks(false));
  holdTasks(true);
  const tasks = await submissions(async () => {
    const slow = { ...PENDING, is_worked_on: true as const };
    // The pauses grow by half: 10, 15 and 22.5 ms make 47.5, so at the latest the fourth, of 33.75
    // ms, would pass the limit of 50 and the waiting ends.
    await withPatience(t, 50, () => assert.rejects(open().generate(order), slow));
    service.next('tasks', 'hang');
    const asked = service.taken('tasks', service.requests.tasks.length + 1);
    let isStopping = false;
    const waiting = assert.rejects(
      open().generate(order, () => isStopping),
      PENDING,
    );
    // Stopping only once the question hangs shows that an open request is broken off too, not just
    // the pause between two.
    await asked;
    isStopping = true;
    await waiting;
    // Three failures in a row are the most that `awaitTask` bears, and the last one gives the
    // message.
    service.next('tasks', { status: 500 }, 'break-off', { status: 500 });
    await assert.rejects(open().generate(order), { ...PENDING, message: /HTTP 500.*不会再次扣费/ });
    // Only the account that has submitted a task knows it.
    service.next('tasks', ...Array(3).fill(taskReply({ status: 'not_found' })));
    const missing = { code: 'PROVIDER_IMAGE_MISSING', message: /别的账号/ };
    await assert.rejects(open().generate(order), missing);
    await channels.removeKey('own');
    await assert.rejects(open().generate(order), { ...PENDING, message: /没有密钥.*不会再次扣费/ });
    await channels.storeKey('own', JSON.stringify(KEYS));
    holdTasks(false);
    // A single failure is below that limit, so this call asks again and gets the picture.
    service.next('tasks', { status: 500 });
    await open().generate({ ...order, query_only: true });
  });
  assert.equal(tasks.length, 1);
});

test('a task that will never give its picture says so, each time', async () => {
  const { order, open } = await setup();
  const urls = ['https://a.example/1.png', 'https://a.example/2.png'];
  const cases: [Answer, RegExp][] = [
    [taskReply({ status: 'expired' }), /已过期/],
    [taskReply({ status: 'done', image_urls: urls }), /唯一一张图片/],
    [taskReply({ status: 'done', image_urls: [] }), /唯一一张图片/],
    [{ ...taskReply({}, 50_511), status: 400 }, /没有通过即梦的审核/],
  ];
  for (const [index, [answer, message]] of cases.entries()) {
    const request = { ...order, request_id: `gone-${index}` };
    // The undefined leaves the submission its usual answer. Each of the two calls then needs just
    // one more, because a final failure isn't asked about again.
    service.next('tasks', undefined, answer, answer);
    const tasks = await submissions(async () => {
      for (const _ of [1, 2])
        await assert.rejects(open().generate(request), { code: 'PROVIDER_OUTCOME_UNKNOWN', message });
    });
    assert.equal(tasks.length, 1);
    // The outcome stays 'answered' even without a picture, since the service did take the task on.
    assert.deepEqual(await open().outcome(request.request_id), { state: 'answered' });
  }
});

test('what is wrong before a task is submitted costs nothing, and the same request works later', async () => {
  const { order, open, channels, path } = await setup();
  const notSent = (message: RegExp) => ({ code: 'PROVIDER_NOT_SUBMITTED', message });
  const photo = readFileSync(path);
  const tasks = await submissions(async () => {
    await assert.rejects(open().generate({ ...order, is_setting: false }), /不能直接制作图片/);
    // One character more than the 800 that are allowed.
    await assert.rejects(open().generate({ ...order, prompt: '字'.repeat(801) }), notSent(/超过800字符/));
    service.next('storage', { status: 403 });
    await assert.rejects(open().generate(order), notSent(/请检查桶权限/));
    writeFileSync(path, 'another photo');
    await assert.rejects(open().generate(order), notSent(/图片被改动或删除了.*重新添加/));
    // The original bytes come back, so the digest matches again and the next steps fail for their
    // own reasons.
    writeFileSync(path, photo);
    await channels.storeKey('own', 'seller-secret');
    await assert.rejects(open().generate(order), notSent(/^即梦密钥不完整.*重新填写$/));
    await channels.storeKey('own', JSON.stringify(KEYS));
    await assert.rejects(
      open().generate(order, () => true),
      notSent(/已停止/),
    );
  });
  assert.equal(tasks.length, 0);
  // None of the failures has closed the request, so the same id can still be sent below.
  assert.deepEqual(await open().outcome('one'), { state: 'none' });
  await open().generate(order);
});

async function withPatience(t: TestContext, task_ms: number, work: () => Promise<unknown>): Promise<void> {
  // `awaitTask` reads the limit from the shared object at each call, so replacing the property is
  // enough. If `work` throws, the test context undoes the mock when the test ends.
  const { mock } = t.mock.property(PATIENCE, 'task_ms', task_ms);
  await work();
  mock.restore();
}
