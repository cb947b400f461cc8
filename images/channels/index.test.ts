import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openChannels } from './index.ts';

test('a channel can be used only with its own key, and a damaged list is never taken for an empty one', async t => {
  const root = mkdtempSync(join(tmpdir(), 'channels-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const folder = join(root, 'runtime/image-connector');
  const channels = openChannels({ root, state: join(root, 'runtime') });
  assert.deepEqual(await channels.list(), []);

  mkdirSync(join(folder, 'keys'), { recursive: true });
  const file = join(folder, 'profiles.json');
  writeFileSync(file, JSON.stringify(['flash', 'no-key', '../elsewhere'].map(id => ({ id }))));
  for (const key of ['keys/flash', 'elsewhere']) writeFileSync(join(folder, `${key}.dpapi`), '');
  const usable = async (id: unknown) => (await channels.findUsable(id))?.id;
  assert.deepEqual(await Promise.all(['flash', 'no-key', '../elsewhere', 'unknown', undefined].map(usable)), [
    'flash',
    undefined,
    undefined,
    undefined,
    undefined,
  ]);

  for (const damaged of ['{}', '[null]', '[{"name":"no id"}]', '[{"id":"cut o', '']) {
    writeFileSync(file, damaged);
    await assert.rejects(channels.list(), /profiles\.json。请把它移到别处/, damaged);
    await assert.rejects(
      channels.change(async () => []),
      /已损坏/,
    );
    assert.equal(readFileSync(file, 'utf8'), damaged);
  }
});
