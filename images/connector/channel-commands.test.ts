/*
 * Runs the channel commands against real files in a temporary folder, with only the built-in
 * channel's installer replaced. Each test gets its own root from `setup`, so no channel or key
 * passes from one test to another. Forms go in through the commands, and the results are checked
 * in three places: the list that is returned, the stored file and the key read back through
 * `channels`.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import type { ImageProfile, ImageProfileForm } from '../../contract/images/channels.ts';
import { ARK, JIMENG } from '../../contract/service-addresses.ts';
import { encryptWithoutPowerShell } from '../../platform/test-system.ts';
import { openChannels } from '../channels/index.ts';
import { channelCommands } from './channel-commands.ts';

encryptWithoutPowerShell();
const folder = mkdtempSync(join(tmpdir(), 'connector-'));
after(() => rmSync(folder, { recursive: true }));
// Whatever looks up the user's configuration folder through this variable from now on stays inside
// the temporary folder. The imports above have already run by then.
process.env.XDG_CONFIG_HOME = join(folder, 'user');

/**
 * Elsewhere this is `false`, which lets the test run. On Windows the text is both the switch and
 * the reason shown for skipping.
 */
const NO_ENCRYPTION = process.platform === 'win32' && 'nothing is encrypted in this test';

/**
 * The final slash, the capitals in the host and the short model name are entered as a seller
 * might. The first test expects all three to be put in order when stored.
 */
const FLASH: ImageProfileForm = {
  id: 'flash',
  name: ' 小满的账号 ',
  protocol: 'ark_seedream_5_flash',
  base_url: `${ARK.address}/`,
  model: 'doubao-seedream-5-0-flash',
  price_note: '0.2元/张',
  download_hosts: ['Images.Example.com'],
};
/**
 * Address and model still are those of the other service. Saving has to replace them with Jimeng's
 * own.
 */
const JIMENG_FORM: ImageProfileForm = {
  ...FLASH,
  id: 'jimeng',
  protocol: 'jimeng46_cv',
  storage_bucket: 'sellers-photos',
  storage_region: 'cn-beijing',
};
const PAIR = { access_key_id: 'id', secret_access_key: 'secret' };

/**
 * Without `stored` there is no file at all, which is different from an empty list. The default
 * `ensure` fails at once, so listing doesn't wait for its time limit.
 */
function setup(stored?: string, ensure = () => Promise.reject(new Error('no answer'))) {
  const root = mkdtempSync(join(folder, 'root-'));
  const state = join(root, 'runtime');
  const file = join(state, 'image-connector/profiles.json');
  const keys = join(state, 'image-connector/keys');
  mkdirSync(dirname(file), { recursive: true });
  if (stored !== undefined) writeFileSync(file, stored);
  const channels = openChannels({ root, state });
  const host = { images: { channels, builtin: { ensure } } };
  return {
    channels,
    list: () => channelCommands['sop.image_profiles']({}, host),
    // Takes any object, so that tests can enter values the form's type forbids.
    save: (form: object) => channelCommands['sop.image_profile_save'](form as ImageProfileForm, host),
    check: (profile_id: string) => channelCommands['sop.image_connection_test']({ profile_id }, host),
    file: () => (existsSync(file) ? readFileSync(file, 'utf8') : undefined),
    hasKeys: () => existsSync(keys),
    keyFile: (id: string) => join(keys, `${id}.dpapi`),
  };
}

test('a channel is stored with its key apart, and each change of either is counted', async () => {
  const { save, channels, file } = setup();
  // The rows build on each other. Entering key-1 again or leaving the key empty changes neither
  // number, key-2 raises both to 3 and 2, and a new name raises only the revision, to 4.
  const saves: [
    entered: object,
    revision: number,
    key_revision: number | undefined,
    key: string | undefined,
  ][] = [
    [{}, 1, undefined, undefined],
    [{ api_key: 'key-1' }, 2, 1, 'key-1'],
    [{ api_key: 'key-1' }, 2, 1, 'key-1'],
    [{ api_key: '' }, 2, 1, 'key-1'],
    [{ api_key: 'key-2' }, 3, 2, 'key-2'],
    [{ name: '新名称' }, 4, 2, 'key-2'],
  ];
  for (const [entered, ...expected] of saves) {
    const [saved] = await save({ ...FLASH, ...entered });
    assert.deepEqual([saved?.revision, saved?.key_revision, await channels.readKey('flash')], expected);
    assert.equal(saved?.has_key, expected[2] !== undefined);
  }
  // The time differs on each run, so it is taken out before the rest is compared exactly. A key
  // that got into this file would fail that comparison.
  const { saved_at, ...stored } = JSON.parse(String(file()))[0] as ImageProfile;
  assert.ok(Date.parse(String(saved_at)) > 0);
  assert.deepEqual(stored, {
    id: 'flash',
    name: '新名称',
    protocol: 'ark_seedream_5_flash',
    base_url: ARK.address,
    model: 'doubao-seedream-5-0-flash-260915',
    model_version: '5.0 Flash (260915)',
    capability_version: '2026-10-03',
    price_note: '0.2元/张',
    download_hosts: ['images.example.com'],
    key_revision: 2,
    revision: 4,
  });
});

test('what is wrong with a channel is told by its field, and nothing is stored', async () => {
  const { save, file, hasKeys } = setup();
  const refused: [entered: object, message: RegExp][] = [
    [{ id: 'system-builtin-seedream' }, /软件自带的图片渠道/],
    [{ id: 'System-Builtin-Text' }, /软件自带的图片渠道/],
    [{ id: '../elsewhere' }, /请新建一个/],
    [{ name: ' ' }, /请填写渠道名称/],
    [{ name: '名'.repeat(81) }, /渠道名称最多 80 个字/],
    [{ protocol: 'unknown' }, /不支持的图片渠道协议/],
    [{ model: 'another' }, /模型应为/],
    [{ base_url: 'https://images.example/api/v3' }, /接口地址应为/],
    [{ base_url: `${ARK.address}?key=1` }, /图片接口需为/],
    [{ download_hosts: ['https://images.example.com/'] }, /下载域名“https.*只填域名/],
    [{ download_hosts: Array(21).fill('images.example.com') }, /下载域名最多 20 个/],
    [{ api_key: 'key\nsecond line' }, /图片密钥格式错误.*换行/],
    [{ api_key: '密钥' }, /图片密钥格式错误.*中文/],
    [{ ...JIMENG_FORM, ...PAIR, storage_bucket: 'A' }, /存储桶/],
    [{ ...JIMENG_FORM, access_key_id: 'id' }, /请填写访问密钥ID和访问密钥/],
    [{ ...JIMENG_FORM, ...PAIR, storage_access_key_id: 'id' }, /独立存储AK和SK/],
    [{ ...JIMENG_FORM, ...PAIR, secret_access_key: 'a\r\nb' }, /即梦或存储密钥格式无效/],
  ];
  // The good key comes before the entered fields, so a row can replace it, and the other rows fail
  // for their own fault only.
  for (const [entered, message] of refused)
    await assert.rejects(save({ ...FLASH, api_key: 'key', ...entered }), message);
  // Neither the list nor the folder of keys exists, so a refusal has to come before the first
  // write.
  assert.deepEqual([file(), hasKeys()], [undefined, false]);
});

test('a Jimeng channel keeps the keys that are not entered again, and another service gets none of them', async () => {
  const { save, channels } = setup();
  const keys = async () => JSON.parse(String(await channels.readKey('jimeng')));
  const [created] = await save({ ...JIMENG_FORM, ...PAIR });
  assert.deepEqual([created?.base_url, created?.model], [JIMENG.address, JIMENG.model]);
  // No key is entered here, so the stored pair stays and its count remains 1. Entering only a new
  // secret below makes it 2, and the key for the other service makes it 3.
  const [moved] = await save({ ...JIMENG_FORM, storage_bucket: 'other-photos' });
  assert.deepEqual([moved?.storage_namespace, moved?.key_revision], [created?.storage_namespace, 1]);
  await save({ ...JIMENG_FORM, secret_access_key: 'new' });
  assert.deepEqual(await keys(), {
    access_key_id: 'id',
    secret_access_key: 'new',
    storage_access_key_id: '',
    storage_secret_access_key: '',
  });
  await assert.rejects(save({ ...FLASH, id: 'jimeng' }), /请填写新的密钥/);
  const [changed] = await save({ ...FLASH, id: 'jimeng', api_key: 'ark' });
  assert.deepEqual([changed?.key_revision, changed?.storage_bucket], [3, undefined]);
  // The change to the other service has replaced the pair, so going back needs both parts again.
  await assert.rejects(save(JIMENG_FORM), /请填写访问密钥ID/);
});

test('a key that can no longer be read is replaced by a new one', { skip: NO_ENCRYPTION }, async () => {
  const { save, channels, keyFile } = setup();
  await save({ ...JIMENG_FORM, ...PAIR });
  writeFileSync(keyFile('jimeng'), 'of another computer');
  await assert.rejects(channels.readKey('jimeng'), /请在图片渠道里重新填写/);
  // The ID would have to come from the stored key, which can't be read, so a new secret alone
  // isn't enough.
  await assert.rejects(save({ ...JIMENG_FORM, secret_access_key: 'new' }), /请填写访问密钥ID和访问密钥/);
  const [saved] = await save({ ...JIMENG_FORM, ...PAIR });
  assert.equal(saved?.key_revision, 2);
});

test('changes at the same time are all kept', async () => {
  const { save, channels, list } = setup();
  // Goes past the save command, which refuses this ID. Nothing is awaited before the saves start,
  // so a change that read the list too early would drop another's channel.
  const install = channels.change(async list => [...list, { ...FLASH, id: 'system-builtin-seedream' }]);
  await Promise.all([install, ...['one', 'two', 'three'].map(id => save({ ...FLASH, id, api_key: id }))]);
  assert.deepEqual(
    (await list()).map(({ id, has_key }) => [id, has_key]),
    [
      ['system-builtin-seedream', false],
      ['one', true],
      ['two', true],
      ['three', true],
    ],
  );
});

test('the list waits for the built-in channel, but not for ever', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const installed = Promise.withResolvers<never>();
  const { list, channels } = setup(undefined, () => installed.promise);
  const given = list();
  // The command has already set its timer, as it runs up to its first wait when called. The
  // installer is still pending, so only the time limit can end this wait.
  t.mock.timers.tick(5000);
  assert.deepEqual(await given, []);

  const complete = list();
  await channels.change(async () => [{ ...FLASH, id: 'system-builtin-seedream' }]);
  // No time passes for the second list: the failed installation ends its wait. The channel added
  // just before is there because the list is read after waiting.
  installed.reject(new Error('no key'));
  assert.equal((await complete).length, 1);
});

test('a channel of an unknown kind hides no other one, and a damaged list is neither read nor replaced', async () => {
  const mixed = setup(JSON.stringify([{ id: 'later', protocol: 'of_a_later_version' }, FLASH]));
  const listed = await mixed.list();
  assert.deepEqual(
    listed.map(({ id, capability }) => [id, capability?.provider]),
    [
      ['later', undefined],
      ['flash', '火山方舟 Seedream'],
    ],
  );
  await assert.rejects(mixed.check('unsaved'), /先保存图片渠道/);
  // This entry has no address, so it is refused before a connection is tried.
  await assert.rejects(mixed.check('later'), /图片接口需为/);

  // JSON that was cut off. The save must fail before it writes a key, and the damaged text has to
  // stay as it is.
  const damaged = setup('[{"id":"flash"');
  await assert.rejects(damaged.list(), /已损坏/);
  await assert.rejects(damaged.save({ ...FLASH, api_key: 'key' }), /已损坏/);
  assert.deepEqual([damaged.file(), damaged.hasKeys()], ['[{"id":"flash"', false]);
});
