/*
 * Checks that a Jimeng task ordered by an earlier call is finished from its record without a
 * second order. One task is submitted directly to the image service from the test setup, and its
 * id is written into a request record, as an interrupted call would leave it. The production then
 * has to query, wait for and download that task. A second record with an unknown task id covers
 * the failures, and the submissions are counted at the end.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { JIMENG } from '../../../contract/service-addresses.ts';
import { nativeImage } from '../../../platform/images.ts';
import { decrypt, encrypt } from '../../../platform/secrets.ts';
import { encryptWithoutPowerShell } from '../../../platform/test-system.ts';
import { openImageService } from '../../../tests/setup/image-service.ts';
import { openChannels } from '../../channels/index.ts';
import { body, call, config, submitted } from '../sop-jimeng/index.ts';
import { bodyHash, boundTo } from './bound-channel.ts';
import { createProduction } from './index.ts';
import { openRecords } from './request-records.ts';
import { selectReferences } from './sent-photos.ts';

encryptWithoutPowerShell();

test('a task that was ordered earlier is asked for until its picture is there, and never ordered again', async t => {
  const root = mkdtempSync(join(tmpdir(), 'tasks-'));
  // The user's configuration folder is moved into the temporary one before the channels are opened
  // and a key is stored.
  process.env.XDG_CONFIG_HOME = join(root, 'user');
  const service = await openImageService();
  t.after(async () => {
    await service.close();
    rmSync(root, { recursive: true, force: true });
  });

  const state = join(root, 'runtime');
  const channels = openChannels({ root, state });
  const settings = config({ storage_bucket: 'photos', storage_region: 'cn-beijing' });
  // An interval of 10 ms is also the shortest pause that `awaitTask` accepts, so waiting hardly
  // slows the test.
  const channel = { ...settings, id: 'own', name: '即梦', protocol: 'jimeng46_cv', poll_interval_ms: 10 };
  const keys = { access_key_id: 'id', secret_access_key: 'secret' };
  await channels.storeKey(channel.id, JSON.stringify(keys));
  const save = (download_hosts: string[]) => channels.change(async () => [{ ...channel, download_hosts }]);
  await save([]);

  // Writes the record of a request that already has a task. The hash covers this order, its
  // selected photos and the bound channel, so the same order is returned for `generate`.
  const ordered = async (request_id: string, task_id: string) => {
    const references = [{ asset_id: 'photo', sha256: '0'.repeat(64) }];
    const order = { request_id, prompt: '白底图', kind: 'detail', references };
    const bound = boundTo(channel);
    await openRecords(state, { encrypt, decrypt }).write({
      ...bound,
      request_id,
      body_hash: bodyHash(order, selectReferences(order, channel.protocol), bound),
      credential_source: 'channel',
      rate_limit_attempts: [],
      provider_task_id: task_id,
    });
    return order;
  };
  const { task_id } = submitted(await call(JIMENG.submit, body('白底图', { kind: 'detail' }), keys));
  const order = await ordered('one', task_id);
  const engine = createProduction({ root, state, channels, imageDecoder: nativeImage });

  assert.deepEqual(await engine.query({ request_id: 'one' }), {
    state: 'pending',
    provider_task_id: task_id,
  });
  // No download host is listed yet, so this attempt fails, and its message names the host to
  // allow. Once that host is saved, the same order completes with the same task id.
  const { message } = await engine.generate(order).catch(error => error);
  const [, host] = /如果可以信任 ([\w.-]+)/.exec(message) ?? [];
  await save([String(host)]);
  const { width, height, provider_task_id } = await engine.generate(order);
  assert.deepEqual([width, height, provider_task_id], [1776, 2368, task_id]);

  // No task with this id was submitted. The request still ends as unknown, not as failed before
  // submission, because its record says that a service took it on. A missing key changes only the
  // message.
  const gone = await ordered('two', 'gone');
  const isUnknown = { code: 'PROVIDER_RESULT_UNKNOWN', failed_before_submit: false };
  await assert.rejects(engine.generate(gone), { ...isUnknown, message: /已过期或不存在/ });
  await channels.removeKey(channel.id);
  await assert.rejects(engine.generate(gone), { ...isUnknown, message: /没有密钥/ });
  const actions = service.requests.tasks.map(({ url }) => url.searchParams.get('Action'));
  // The one submission is the direct call above. Queries carry another action and aren't counted.
  assert.equal(actions.filter(action => action === JIMENG.submit).length, 1);
});
