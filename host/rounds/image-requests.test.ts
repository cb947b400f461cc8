/*
 * Sends image requests of rounds through the real production code, while the network, the quota
 * and the sidecar are functions that a test can exchange in `played`. Each `setup` has its own
 * root folder and two records: `told` has the lines for the sidecar, and `requests` has the calls
 * to the network. A test sends a request with `ask` or `resultOf`, then compares the reported
 * state with the number of calls. Most cases turn on one question: whether an image may already
 * have been ordered when something fails.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { setImmediate as afterEvents } from 'node:timers/promises';
import sharp from 'sharp';
import { BUILTIN_IMAGE_PROFILE } from '../../contract/images/channels.ts';
import type { RoundImageRequest, RoundImageResult } from '../../contract/rounds/images.ts';
import { openChannels } from '../../images/channels/index.ts';
import { IMAGE_CHANNEL } from '../../images/providers/builtin-image-provider/channels.ts';
import { createProduction } from '../../images/providers/multi-link-image-provider/index.ts';
import type { ReserveQuota } from '../../images/providers/multi-link-image-provider/order-types.ts';
import { ProviderError } from '../../images/providers/provider-error.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { replaceFile } from '../../platform/files.ts';
import { nativeImage } from '../../platform/images.ts';
import { blockFile, encryptWithoutPowerShell } from '../../platform/test-system.ts';
import { createRoundImages } from './image-requests.ts';
import { create as createFaults } from './multi-link-recovery-faults.ts';

encryptWithoutPowerShell();
const folder = mkdtempSync(join(tmpdir(), 'round-images-'));
after(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

const PICTURE = await sharp({ create: { width: 40, height: 40, channels: 3, background: '#123456' } })
  .png()
  .toBuffer();
const ADDRESS = 'https://finished-pictures.tos-cn-beijing.volces.com/1.png';

type Answer = () => Response | Promise<Response>;
const drawn: Answer = () => Response.json({ data: [{ url: ADDRESS }] });
const refused =
  (status: number): Answer =>
  () =>
    Response.json({ error: { code: 'Refused', message: 'refused' } }, { status });

/**
 * A progress line has `progress`, and the last line of a request has `result`.
 */
interface Told {
  action: string;
  token: string;
  progress?: { type: string };
  result?: RoundImageResult;
}

/** Images of rounds with the real engine. Both the image service and the sidecar are played. */
async function setup({ armed = false } = {}) {
  // Records on disk are named after the request, and every setup counts from `round-1` again.
  // Separate roots keep them apart.
  const root = mkdtempSync(join(folder, 'root-'));
  const state = join(root, 'runtime');
  const channels = openChannels({ root, state });
  await channels.change(async () => [IMAGE_CHANNEL]);
  const photo = join(root, 'photo.png');
  writeFileSync(photo, PICTURE);
  if (armed) {
    const marker = join(state, 'recovery-faults/armed.json');
    await replaceFile(marker, '{"scope":"k418-mock-transmit-errors"}');
  }
  // The functions are looked up here when they are needed, so a test can exchange one after
  // `setup` has returned.
  const played = {
    /** The answers of the service, and of the place where the finished picture lies. */
    service: drawn,
    storage: (() => new Response(PICTURE)) as Answer,
    sidecar: async (_: Told): Promise<unknown> => null,
    ensure: async (): Promise<unknown> => null,
    quota: (async () => null) as ReserveQuota,
  };
  const told: Told[] = [];
  const requests: string[] = [];
  const images = createRoundImages({
    // Each call builds the object anew and takes the `ensure` of that moment. The quota and the
    // network are looked up even later, at their own call.
    services: async () => ({
      builtin: { ensure: played.ensure as never },
      reportingProvider: onEvent =>
        createProduction({
          root,
          state,
          channels,
          onEvent,
          imageDecoder: nativeImage,
          resolveProviderCredential: async () => 'built-in-key',
          builtinQuota: order => played.quota(order),
          async request(url) {
            // Counted before the answer, so a call that fails counts too. Every address except
            // that of the finished picture is taken for an order of an image.
            requests.push(String(url) === ADDRESS ? 'picture' : 'image');
            return String(url) === ADDRESS ? played.storage() : played.service();
          },
        }),
    }),
    async send(action, content) {
      const line = { action, ...content } as unknown as Told;
      // Noted before the sidecar answers, so the line is there even when the played sidecar
      // rejects or stays silent.
      told.push(line);
      return played.sidecar(line);
    },
    // The host keeps one such object, but here each call makes a new one.
    faults: () => createFaults(root, armed),
  });
  // A new number gives each request its own record. To repeat a request, a test must pass the same
  // object, or a copy with the same `request_id`.
  let last = 0;
  const newRequest = (change: Partial<RoundImageRequest> = {}): RoundImageRequest => {
    last += 1;
    return {
      request_id: `round-${last}`,
      profile_id: BUILTIN_IMAGE_PROFILE,
      plan_id: 'round',
      link_id: 'link-1',
      slot_id: 'image-1',
      source_digest: 'digest',
      prompt: '白底图',
      kind: 'main',
      width: 2048,
      height: 2048,
      references: [{ asset_id: 'photo', name: '', path: photo, sha256: bytesDigest(PICTURE) }],
      reference_paths: { photo },
      ...change,
    };
  };
  const ask = (payload: RoundImageRequest) =>
    images.handleMultiLinkImage({
      type: 'multi_link.image_request',
      token: `of ${payload.request_id}`,
      payload,
    });
  const resultOf = async (payload: RoundImageRequest) => {
    await ask(payload);
    // The result is the last line of a request, after its progress. This holds only while no other
    // request is under way in the same setup.
    return told.at(-1)?.result;
  };
  return { state, played, told, requests, images, newRequest, ask, resultOf };
}

test('the sidecar hears that a request leaves, that it is answered, and where the image lies', async () => {
  const { told, newRequest, resultOf } = await setup();
  const result = await resultOf(newRequest());
  assert.equal(result?.state, 'completed');
  // `size` takes all the fields that are left, so the comparison below also fails when the asset
  // has an unexpected one.
  const { path, sha256, ...size } = result.asset;
  assert.equal(bytesDigest(readFileSync(path)), sha256);
  // The size is that of the picture that came, 40 by 40, not the 2048 by 2048 that was asked for.
  assert.deepEqual(size, { width: 40, height: 40 });
  assert.deepEqual(
    told.map(({ action, token, progress }) => [action, token, progress?.type]),
    [
      ['v2_provider_progress', 'of round-1', 'submitting'],
      ['v2_provider_progress', 'of round-1', 'response_cached'],
      ['v2_image_result', 'of round-1', undefined],
    ],
  );
});

test('after a failure, the sidecar hears what that means for the seller’s money', async t => {
  const { state, played, requests, newRequest, resultOf } = await setup();
  const fail = (error: Error) => async () => {
    throw error;
  };
  // A copy of the defaults. Assigning it before the changes of a case undoes the case before.
  const usual = { ...played };
  /** Nobody listens there. */
  const unreachable = () => fetch('http://127.0.0.1:59999');
  const usedUp = new ProviderError('今天已用完', 'BUILTIN_QUOTA_EXCEEDED');
  const free = { state: 'failed_before_submit' };
  const busy = { state: 'rate_limited_not_accepted', accepted: false, http_status: 429 };
  const cases: [
    name: string,
    changes: Partial<typeof played>,
    expected: object,
    /** What a query finds afterwards, when the service works again. */
    later: object,
  ][] = [
    ['a refusal', { service: refused(400) }, { state: 'failed' }, { state: 'failed' }],
    ['a busy service', { service: refused(429) }, { ...busy, rate_limit_count: 1 }, busy],
    ['no connection', { service: unreachable }, free, free],
    ['no quota', { quota: fail(usedUp) }, free, free],
    ['a blocked list of channels', { ensure: fail(new Error('EBUSY')) }, free, free],
    [
      'a lost answer',
      { service: fail(new Error('socket hang up')) },
      { state: 'unknown', not_found: true },
      { state: 'unknown', not_found: true },
    ],
    [
      'a picture that can not be fetched now',
      { storage: () => new Response('', { status: 500 }) },
      { state: 'unknown', not_found: false },
      { state: 'completed' },
    ],
    [
      'a picture that is not there',
      { storage: () => new Response('', { status: 404 }) },
      { state: 'unknown', not_found: false },
      { state: 'completed' },
    ],
    [
      'an answer without a picture',
      { service: () => Response.json({ data: [{ b64_json: 'bm90aGluZw==' }] }) },
      { state: 'unknown', not_found: true },
      { state: 'unknown', not_found: true },
    ],
  ];
  // Each case runs twice: first as an order under the failure, then as a query with the service
  // working again. The second run shows what the record on disk has kept.
  for (const [name, changes, expected, later] of cases) {
    Object.assign(played, usual, changes);
    const request = newRequest();
    // Only the named fields are compared, so a case lists just what matters to it.
    assert.partialDeepStrictEqual(await resultOf(request), expected, name);
    // A query must not need `ensure`. It throws here, so a case that ends as `completed` got there
    // without it.
    Object.assign(played, usual, { ensure: fail(new Error('not needed')) });
    const paid = requests.filter(one => one === 'image').length;
    assert.partialDeepStrictEqual(await resultOf({ ...request, query_only: true }), later, name);
    // A query may fetch the finished picture again, but must not order another image. So only the
    // `image` calls are compared.
    assert.equal(requests.filter(one => one === 'image').length, paid, name);
  }

  Object.assign(played, usual);
  // The id becomes part of a file name, and this one would lead out of the folder of records. It
  // is turned down before anything is sent.
  assert.partialDeepStrictEqual(await resultOf(newRequest({ request_id: '../one' })), free);
  const unreadable = newRequest();
  // The record is there before the request was ever sent. Since it can't be read, the answer must
  // be `unknown`, not a failure that invites a second order.
  writeFileSync(join(state, `image-connector/requests/${unreadable.request_id}.dpapi`), 'damaged');
  assert.partialDeepStrictEqual(await resultOf(unreadable), { state: 'unknown' });
  // A virus scanner holds the record, so nobody can tell whether the image is paid.
  const blocked = newRequest();
  blockFile(t, `${blocked.request_id}.dpapi`, () => true);
  assert.partialDeepStrictEqual(await resultOf(blocked), { state: 'unknown', not_found: false });
});

test('when the key is refused, the images after it are not sent for a moment', async t => {
  const { played, requests, newRequest, resultOf } = await setup();
  // Only `setTimeout` is played, so the pause after a refused key passes with `tick` and not in
  // real time.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  played.service = refused(401);
  assert.partialDeepStrictEqual(await resultOf(newRequest()), { state: 'failed' });
  assert.partialDeepStrictEqual(await resultOf(newRequest()), { state: 'failed_before_submit' });
  // Two requests were asked for, but one call was made: the second was held back without reaching
  // the service.
  assert.equal(requests.length, 1);
  played.service = drawn;
  t.mock.timers.tick(10_000);
  assert.partialDeepStrictEqual(await resultOf(newRequest()), { state: 'completed' });
});

test('the same request can go on after a busy service, which counts how often it was', async () => {
  const { played, newRequest, resultOf } = await setup();
  const request = newRequest();
  played.service = refused(429);
  await resultOf(request);
  // The second refusal of the same request gives 2, so the count is kept with the request from one
  // call to the next.
  assert.partialDeepStrictEqual(await resultOf(request), { rate_limit_count: 2 });
  played.service = drawn;
  assert.partialDeepStrictEqual(await resultOf(request), { state: 'completed' });
});

test('an error text has no secrets and no half characters', async () => {
  const { played, newRequest, resultOf } = await setup();
  const told = async (message: string) => {
    // `ensure` fails before an image is ordered, which makes it a simple way to bring any text
    // into a result.
    played.ensure = async () => {
      throw new Error(message);
    };
    // `Object` turns a missing result into an empty object, so reading `error` gives undefined and
    // the comparison fails clearly.
    return Object(await resultOf(newRequest())).error;
  };
  assert.equal(
    await told('Authorization: Bearer abc.def; api_key=12345;其他 Bearer xyz'),
    'Authorization: [已隐藏]; api_key=[已隐藏];其他 Bearer [已隐藏]',
  );
  // The limit is 800 UTF-16 units, and an emoji takes two. The digit and 399 emoji make 799, and
  // the next emoji would be cut in half at 800, so it is left out whole.
  assert.equal(await told(`1${'😀'.repeat(1000)}`), `1${'😀'.repeat(399)}`);
  // Each of these characters takes one unit, so exactly 800 stay.
  assert.equal(await told('图'.repeat(2000)), '图'.repeat(800));
  assert.equal(await told(''), '图片没有做成');
});

test('only the report before a request leaves is waited for', async t => {
  const { played, requests, newRequest, ask, resultOf } = await setup();
  const forever = new Promise<never>(() => {});
  const unwilling = async () => Promise.reject(new Error('助手服务退出(代码 1)'));
  // Answers one type of progress in a special way. Every other line, also the result, gets null at
  // once.
  const at = (type: string, answer: () => Promise<unknown>) => async (told: Told) =>
    told.progress?.type === type ? answer() : null;

  // The image is already answered at this point, so neither a refusal nor silence of the sidecar
  // may spoil it.
  for (const answer of [unwilling, () => forever]) {
    played.sidecar = at('response_cached', answer);
    assert.partialDeepStrictEqual(await resultOf(newRequest()), { state: 'completed' });
  }
  const paid = requests.length;
  played.sidecar = at('submitting', unwilling);
  assert.partialDeepStrictEqual(await resultOf(newRequest()), { state: 'failed_before_submit' });
  played.sidecar = at('submitting', () => forever);
  // The sidecar never answers, so only a time limit can end this request.
  const silent = await afterLimits(t, resultOf(newRequest()));
  assert.partialDeepStrictEqual(silent, { state: 'failed_before_submit' });
  // Neither request reached the service: without an answer to `submitting`, nothing may be
  // ordered.
  assert.equal(requests.length, paid);

  // Nobody takes the result. The sidecar asks for it later.
  played.sidecar = async ({ result }) => result && forever;
  // Progress lines have no `result` and are answered at once, so only the last line hangs. Here
  // `ask` itself rejects, because there is no one left to tell.
  await assert.rejects(afterLimits(t, ask(newRequest())), { message: '软件没有回应' });
  played.sidecar = async ({ result }) => result && unwilling();
  await assert.rejects(ask(newRequest()), /服务退出/);
});

/** Lets the time limits pass until this has ended. */
async function afterLimits<T>({ mock }: TestContext, work: Promise<T>): Promise<T> {
  // `afterEvents` stays real, because only `setTimeout` is played. The loop needs both.
  mock.timers.enable({ apis: ['setTimeout'] });
  let ended = false;
  const end = () => {
    ended = true;
  };
  // Both outcomes end the loop. This also handles a rejection while the loop runs, and the caller
  // still gets it from `work`.
  work.then(end, end);
  // One step is not enough, since a new limit may begin after the last one. Each turn lets real
  // file work go on, then moves the clock by 30 seconds.
  while (!ended) {
    await afterEvents();
    mock.timers.tick(30_000);
  }
  // Gives the real timers back, so that the same test can call this helper again.
  mock.timers.reset();
  return work;
}

test('closing and updating wait for images under way, and begin no others', async () => {
  const { played, told, requests, images, newRequest, ask } = await setup();
  const service = Promise.withResolvers<void>();
  played.service = async () => {
    await service.promise;
    return drawn();
  };
  const results = () => told.filter(({ result }) => result?.state === 'completed').length;
  const first = ask(newRequest());
  // Pausing makes sense only when the first image has reached the service, so the test waits for
  // that call.
  while (requests.length === 0) await afterEvents();
  const { resume } = images.pauseAll();
  const second = ask(newRequest());
  // The second request is held back by the pause and does not count as under way.
  assert.equal(images.underWay(), 1);
  service.resolve();
  await first;
  assert.deepEqual([images.underWay(), results()], [0, 1]);
  // The update could not be installed.
  resume();
  await second;
  assert.equal(results(), 2);

  const closing = Promise.withResolvers<void>();
  played.storage = async () => {
    await closing.promise;
    return new Response(PICTURE);
  };
  const last = ask(newRequest());
  // The two images before made four calls, an order and a picture each. The sixth call is the
  // picture of this one, which now hangs in `storage`.
  while (requests.length < 6) await afterEvents();
  images.pauseAll();
  const held = ask(newRequest());
  const closed = images.close();
  // Closing lets the held request end while the other image still hangs. A request made after
  // closing ends as well.
  await held;
  await ask(newRequest());
  closing.resolve();
  await closed;
  // Three results were told and still six calls made, so the two late requests ordered nothing.
  // `last` is awaited only afterwards: `close` has already waited for its result.
  assert.deepEqual([images.underWay(), results(), requests.length], [0, 3, 6]);
  await last;
});

test('a tester can lose one result: a query brings it, and the next image comes at once', async () => {
  const { state, newRequest, resultOf } = await setup({ armed: true });
  const request = newRequest();
  // The result is lost on purpose. `not_found: false` tells the sidecar that a later query may
  // bring it.
  assert.partialDeepStrictEqual(await resultOf(request), { state: 'unknown', not_found: false });
  const claim = JSON.parse(readFileSync(join(state, 'recovery-faults/image-result.json'), 'utf8'));
  assert.equal(claim.request_id, request.request_id);
  // Without the claim, a loss would be possible again. So the query below also shows that queries
  // are left alone.
  rmSync(join(state, 'recovery-faults/image-result.json'));
  assert.partialDeepStrictEqual(await resultOf({ ...request, query_only: true }), { state: 'completed' });
  // The query has written no new claim, only the marker is left.
  assert.deepEqual(readdirSync(join(state, 'recovery-faults')), ['armed.json']);
  // With no claim on disk, this image may be the one that is lost, so its result is not compared.
  // The one after it must come through.
  await resultOf(newRequest());
  assert.partialDeepStrictEqual(await resultOf(newRequest()), { state: 'completed' });
});
