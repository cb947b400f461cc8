/*
 * Drives the built-in channels' runtime against real files in a temporary folder and checks the
 * daily quota and which keys are stored or handed out. A test calls `setup` for a fresh root, then
 * uses the runtimes that `open` makes on it, while `supply` rewrites the operator's file between
 * calls. The path of that file is shared by the whole process, so the tests must run one after
 * another. Results are checked in what the runtime returns and in the files it leaves behind.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import sharp from 'sharp';
import { ARK, JIMENG } from '../../../contract/service-addresses.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { traceOf } from '../../../platform/failure.ts';
import { nativeImage } from '../../../platform/images.ts';
import { encryptWithoutPowerShell } from '../../../platform/test-system.ts';
import { openChannels } from '../../channels/index.ts';
import { keyFile } from '../../channels/key-file.ts';
import { createProduction } from '../multi-link-image-provider/index.ts';
import { createRuntime } from './index.ts';

encryptWithoutPowerShell();
const folder = mkdtempSync(join(tmpdir(), 'builtin-'));
after(() => rmSync(folder, { recursive: true }));
process.env.XDG_CONFIG_HOME = join(folder, 'user');
// The quota counts by local day, so a fixed zone keeps the expected day the same on every machine.
process.env.TZ = 'Asia/Shanghai';
const supplied = join(folder, 'provisioning.json');
// `readProvisioning` looks this variable up on each call, so setting it after the imports is early
// enough.
process.env.VENDARA_PROVISIONING_FILE = supplied;

const BUILTIN = { id: 'system-builtin-seedream', base_url: ARK.address };
const OWN = { id: 'mine', name: '我的', protocol: 'ark_seedream_5_flash', base_url: ARK.address, model: 'm' };

/**
 * Without an argument there is no operator's file, which means no keys and the default limit of
 * 300. A second call replaces the file that the first one supplied.
 */
function setup(provisioning?: object) {
  const root = mkdtempSync(join(folder, 'root-'));
  const place = { root, state: join(root, 'runtime') };
  const channels = openChannels(place);
  const connector = join(root, 'runtime/image-connector');
  supply(provisioning);
  return {
    ...place,
    channels,
    open: () => createRuntime({ ...place, channels }),
    profiles: join(connector, 'profiles.json'),
    quota: join(connector, 'quota.json'),
    textKey: join(root, 'runtime/model-connector/builtin-text-key.dpapi'),
  };
}

function supply(provisioning: unknown): void {
  // The old file goes first, so that `undefined` stands for a missing file and not for the one
  // before.
  rmSync(supplied, { force: true });
  if (provisioning) write(supplied, provisioning);
}

function write(file: string, content: unknown): void {
  mkdirSync(dirname(file), { recursive: true });
  // A string is written as it stands, which lets a test store broken JSON.
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
}

/** Half an hour after midnight, when it is still yesterday elsewhere. */
function mockClock(t: TestContext): void {
  // 16:30 UTC is 00:30 on 7 March in Shanghai. Only `Date` is mocked, so real timers keep running.
  t.mock.timers.enable({ apis: ['Date'], now: Date.parse('2026-03-06T16:30:00Z') });
}

test('the built-in channel makes a limited number of images a day, and none while nobody knows how many it made', async t => {
  mockClock(t);
  const today = (reserved: unknown) => ({ day: '2026-03-07', reserved });
  // A number is the day's total after the order, a pattern the message of a refusal. The limit
  // itself may be reached: 299 + 1 = 300 passes, 300 + 1 = 301 doesn't. A total of yesterday
  // counts as 0, so 300 becomes 1.
  const cases: [stored: unknown, provisioning: object, count: number, expected: number | RegExp][] = [
    [undefined, {}, 1, 1],
    [today(299), {}, 1, 300],
    [today(300), {}, 1, /300 张.*已用完/],
    [{ day: '2026-03-06', reserved: 300 }, {}, 1, 1],
    [today(1), { daily_limit: 3 }, 2, 3],
    [today(2), { daily_limit: 3 }, 2, /3 张.*已用完/],
    [undefined, { daily_limit: 0 }, 1, /daily_limit/],
    [undefined, {}, 0, /数量无效/],
    [undefined, {}, 1.5, /数量无效/],
    ['{"day": "2026-03-07", "res', {}, 1, /记录损坏.*移到别处.*quota\.json/],
    [[], {}, 1, /记录损坏/],
    [today(-1), {}, 1, /记录损坏/],
    [today('3'), {}, 1, /记录损坏/],
  ];
  for (const [stored, provisioning, count, expected] of cases) {
    const { open, quota } = setup(provisioning);
    if (stored) write(quota, stored);
    const before = stored && readFileSync(quota, 'utf8');
    const reservation = open().reserve(count);
    if (expected instanceof RegExp) {
      await assert.rejects(reservation, { message: expected, failed_before_submit: true });
      // A refusal leaves the record as it was, even a damaged one, and creates none where there
      // was none.
      assert.equal(existsSync(quota) ? readFileSync(quota, 'utf8') : undefined, before);
    } else {
      assert.equal((await reservation).reserved, expected);
      assert.deepEqual(JSON.parse(readFileSync(quota, 'utf8')), today(expected));
    }
  }
});

test('images that are ordered at the same time from two places are all counted', async () => {
  const { open, quota } = setup({ daily_limit: 15 });
  const runtimes = [open(), open()];
  // Twenty orders compete for 15 places. Both runtimes use the same file and so wait in the same
  // queue; otherwise two orders could read the same total and one would be lost.
  const orders = Array.from({ length: 10 }, () => runtimes.map(runtime => runtime.reserve())).flat();
  const outcomes = (await Promise.allSettled(orders)).map(({ status }) => status);
  assert.equal(outcomes.filter(status => status === 'fulfilled').length, 15);
  assert.equal(JSON.parse(readFileSync(quota, 'utf8')).reserved, 15);
  // Refused orders write no event, so the totals must run from 1 to 15 without a gap or a
  // repetition.
  const events = readFileSync(quota.replace('.json', '.events.jsonl'), 'utf8').trimEnd().split('\n');
  assert.deepEqual(
    events.map(line => JSON.parse(line).reserved),
    Array.from({ length: 15 }, (_, index) => index + 1),
  );
});

test('an image that the service was too busy for keeps its place in the quota', async () => {
  const { open, quota, ...place } = setup({ api_key: 'key' });
  const runtime = open();
  // This lists the channel and stores its key, both from the operator's file.
  await runtime.ensure();
  const provider = createProduction({
    ...place,
    imageDecoder: nativeImage,
    request: async () => Response.json({}, { status: 429 }),
    resolveProviderCredential: runtime.credential,
    builtinQuota: () => runtime.reserve(),
  });
  const photo = await sharp({ create: { width: 8, height: 8, channels: 3, background: 'red' } })
    .png()
    .toBuffer();
  const path = join(place.root, 'photo.png');
  writeFileSync(path, photo);
  const order = {
    request_id: 'busy',
    profile_id: BUILTIN.id,
    prompt: 'A photo on white',
    references: [{ asset_id: 'photo', path, sha256: bytesDigest(photo) }],
  };
  // Both attempts have the same `request_id`, so the second must not reserve another image: the
  // total stays 1.
  for (const _ of [1, 2]) await assert.rejects(provider.generate(order), { code: 'PROVIDER_RATE_LIMITED' });
  assert.equal(JSON.parse(readFileSync(quota, 'utf8')).reserved, 1);
});

test('the operator supplies, changes and removes the keys of the built-in channels at any time', async t => {
  mockClock(t);
  const { channels, open, profiles, textKey } = setup();
  write(profiles, [OWN]);
  await channels.storeKey(OWN.id, 'own-key');
  const runtime = open();
  const refresh = async () => {
    // The mocked clock stands still by itself. Without this second, a rewritten channel would have
    // the same `updated_at` as before.
    t.mock.timers.tick(1000);
    const { created, problem, profile } = await runtime.ensure();
    // Unlike `ensure`, which returns a damaged file as `problem`, `ensureText` rejects.
    await runtime.ensureText().catch(() => {});
    return { created, problem, since: profile.updated_at, key: await channels.readKey(BUILTIN.id) };
  };

  const first = await refresh();
  assert.deepEqual([first.created, first.key, channels.hasKey(BUILTIN)], [true, undefined, false]);
  assert.deepEqual(
    (await channels.list()).map(({ id }) => id),
    [OWN.id, BUILTIN.id],
  );
  await assert.rejects(runtime.credential(BUILTIN), /没有密钥/);

  supply({ api_key: 'key-1', text: { api_key: 'text-key' } });
  const second = await refresh();
  assert.deepEqual(
    [second.created, second.key, await runtime.credential(BUILTIN)],
    [false, 'key-1', 'key-1'],
  );
  assert.equal(await keyFile(textKey).read(), 'text-key');
  // The key is the same, so the list stays untouched although the clock has moved on.
  assert.equal((await refresh()).since, second.since);

  // The `text` part is gone, so the stored text key has to go too.
  supply({ api_key: 'key-2' });
  const third = await refresh();
  assert.deepEqual([third.key, await runtime.credential(BUILTIN)], ['key-2', 'key-2']);
  assert.notEqual(third.since, second.since);
  assert.equal(existsSync(textKey), false);

  // In turn: no JSON, no record, a key with a line break, and a good key beside a bad limit, which
  // spoils the whole file.
  for (const damaged of [
    'key-3',
    '["key-3"]',
    { api_key: 'key-3\n' },
    { api_key: 'key-3', daily_limit: -1 },
  ]) {
    supply(damaged);
    const { problem, key } = await refresh();
    assert.match(String(problem), /密钥文件有误.*provisioning\.json/);
    // A parser's error may quote the text it failed on, so the whole trace is searched for the
    // key.
    assert.doesNotMatch(traceOf(problem), /key-3/);
    // A damaged file counts as one without keys, so the stored `key-2` is removed.
    assert.equal(key, undefined);
    await assert.rejects(runtime.credential(BUILTIN), /密钥文件有误/);
  }
  assert.deepEqual(
    [(await channels.findUsable(OWN.id))?.id, await channels.readKey(OWN.id)],
    [OWN.id, 'own-key'],
  );
});

test('only a built-in channel at its own address gets a built-in key', async () => {
  const jimeng = { access_key_id: 'id', secret_access_key: 'secret' };
  const runtime = setup({ api_key: 'images', text: { api_key: 'texts' }, jimeng }).open();
  // A refusal becomes a word, so that it fits into the table beside the keys.
  const ask = (id: string, base_url: string) => runtime.credential({ id, base_url }).catch(() => 'refused');
  // Id and address must both match. The last two rows have a built-in id with a foreign address
  // and with that of another built-in service.
  const cases = [
    ['system-builtin-seedream', ARK.address, 'images'],
    ['system-builtin-seedream-pro', ARK.address, 'images'],
    ['system-builtin-text', ARK.address, 'texts'],
    ['system-builtin-jimeng46', JIMENG.address, JSON.stringify(jimeng)],
    ['mine', ARK.address, 'refused'],
    ['system-builtin-seedream', 'https://ark.example/api/v3', 'refused'],
    ['system-builtin-jimeng46', ARK.address, 'refused'],
  ] as const;
  for (const [id, address, key] of cases) assert.equal(await ask(id, address), key, `${id} ${address}`);
});
