import assert from 'node:assert/strict';
import { copyFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { encryptWithoutPowerShell } from '../../platform/test-system.ts';
import { keyFile } from './key-file.ts';

encryptWithoutPowerShell();
const folder = mkdtempSync(join(tmpdir(), 'key-file-'));
const user = (name: string) => {
  process.env.XDG_CONFIG_HOME = join(folder, name);
};

test('a key is decrypted once, until its file has another content', async t => {
  t.after(() => rmSync(folder, { recursive: true }));
  const [path, other] = [join(folder, 'one.dpapi'), join(folder, 'other.dpapi')];
  user('first');
  await keyFile(path).store('first key');

  // From here on, nothing of the first user can be decrypted any more.
  user('second');
  assert.equal(await keyFile(path).read(), 'first key');
  await keyFile(other).store('second key');
  copyFileSync(other, path);
  assert.equal(await keyFile(path).read(), 'second key');

  await keyFile(path).remove();
  assert.equal(await keyFile(path).read(), undefined);
});
