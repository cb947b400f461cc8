/*
 * Checks the managed requests with a transport made of plain functions, so no image service is
 * needed. The tests follow a request from its body and hash through its receipt to a later query,
 * then cover submissions with an unclear outcome, and finally store bytes in a temporary folder.
 * Each test builds its own kit with `setup` and replaces just the transport functions that it is
 * about.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { bytesDigest } from '../../../platform/digest.ts';
import { create, type ManagedInput, type ManagedReply, type ManagedTransport } from './managed-requests.ts';

const profile = { id: 'own', name: '我的', protocol: 'any', base_url: '', model: 'any' };
const references = ['1', '2'].map(asset_id => ({ asset_id, sha256: asset_id.repeat(64) }));
/**
 * Two photos are offered and the slot takes the second, so the tests can tell the selection from
 * the whole list.
 */
const input: ManagedInput = {
  plan_id: 'plan',
  link_id: 'link',
  slot: { slot_id: 'slot', reference_ids: ['2'] },
  source_digest: 'source',
  references,
  profile_id: 'own',
};

/**
 * The default root is never written to: the test that downloads passes a folder of its own.
 */
function setup(transport: Partial<ManagedTransport> = {}, root = tmpdir()) {
  return create({
    root,
    profileReader: id => (id === 'own' ? profile : undefined),
    credentialReader: id => `key of ${id}`,
    transport: {
      // The key is put into the answered id, which lets the receipt show that the right key
      // reached the transport.
      submit: async ({ secret }) => ({ provider_request_id: `with the ${secret}` }),
      // Answers with a foreign `request_id`, which `query` has to replace with the one from the
      // receipt.
      query: async () => ({ state: 'pending', request_id: 'another' }),
      ...transport,
    },
  });
}

test('a managed request is bound to its content, and its receipt finds it again', async () => {
  const kit = setup();
  const [one, other] = [kit.request(input), kit.request(input)];
  assert.notEqual(one.request_id, other.request_id);
  assert.equal(one.body_hash, other.body_hash);
  // The index comes from the whole list, before the selection: photo "2" is second there and keeps
  // index 1, although it is alone in the body.
  assert.deepEqual(one.body.references, [{ ...references[1], name: '', path: '', index: 1 }]);
  for (const reference_ids of [['1', '1'], ['3']])
    assert.throws(() => kit.request({ ...input, slot: { slot_id: 'slot', reference_ids } }), /参考图/);
  assert.throws(() => kit.request({ ...input, profile_id: 'deleted' }), /^Error: 图片渠道配置不存在$/);

  const receipt = await kit.submit(input);
  assert.equal(receipt.provider_request_id, 'with the key of own');
  const { request_id, body_hash } = receipt;
  const asked = { ...receipt, profile_id: 'own' };
  assert.deepEqual(await kit.query(asked), { state: 'pending', request_id, body_hash });
  // The cast is needed because the type doesn't allow this state. The check at run time has to
  // catch it.
  const lost = setup({ query: async () => ({ state: 'lost' }) as unknown as ManagedReply });
  await assert.rejects(lost.query(asked), /provider返回未知状态/);
});

test('a managed request without a clear receipt may have been accepted', async () => {
  // An answer without an id and a failed call must look the same to the caller: in both cases the
  // service may have taken the request.
  const answers: ManagedTransport['submit'][] = [
    async () => ({ provider_request_id: '' }),
    () => Promise.reject(new Error('no answer')),
  ];
  for (const submit of answers)
    await assert.rejects(setup({ submit }).submit(input), {
      code: 'PROVIDER_OUTCOME_UNKNOWN',
      message: '图片请求结果未知，不自动重提',
    });
});

test('a managed image is stored only as it was announced, and only in its folder', async t => {
  const root = mkdtempSync(join(tmpdir(), 'managed-'));
  t.after(() => rmSync(root, { recursive: true }));
  const kit = setup({}, root);
  const bytes = Buffer.from('image');
  const stored = await kit.download({ bytes, link_id: 'link', slot_id: 'slot' });
  assert.deepEqual(stored, { path: join('links', 'link', 'slot.png'), sha256: bytesDigest(bytes), bytes: 5 });
  const changed = { bytes: Buffer.from('changed'), path: stored.path };
  // The digest is compared before anything is written, so the earlier image must still be there
  // afterwards. Without a digest, the next call replaces it.
  await assert.rejects(kit.download({ ...changed, sha256: stored.sha256 }), /SHA256校验失败/);
  assert.equal(readFileSync(kit.managedPath(stored.path), 'utf8'), 'image');
  await kit.download(changed);
  assert.equal(readFileSync(kit.managedPath(stored.path), 'utf8'), 'changed');

  // This path normalizes to "../b", one level above the folder. The absolute root is refused as
  // well, although "." may name the same folder.
  assert.throws(() => kit.managedPath(join('a', '..', '..', 'b')), /图片托管路径越界/);
  assert.throws(() => kit.managedPath(root), /图片托管路径无效/);
  assert.equal(kit.managedPath('.'), root);
});
