/*
 * Checks on the real file system how the project root is found and how the first settings are
 * copied.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { ensureSettings } from './first-settings.ts';
import { ensureLocalPaths } from './paths.ts';

test('the project root is the true path, also when it was typed in another way', async () => {
  // Turns `/C:/` into `/c:/`. The changed address loads the module a second time, so its own
  // `import.meta.url` has the small letter too. Without a drive letter, nothing changes.
  const typed = import.meta.resolve('./paths.ts').replace(/\/[A-Z]:\//, drive => drive.toLowerCase());
  const { findPaths } = await import(typed);
  assert.equal(findPaths().root, realpathSync.native(join(import.meta.dirname, '..')));
});

test('a packaged program gets its first settings once, and an existing settings folder is never changed', async t => {
  const root = mkdtempSync(join(tmpdir(), 'vendara-'));
  t.after(() => rmSync(root, { recursive: true }));
  const resources = join(root, 'resources');
  mkdirSync(join(resources, 'config'), { recursive: true });
  writeFileSync(join(resources, 'config', 'settings.json'), '{"shipped":true}');
  const paths = { root, program: join(resources, 'app'), resources, packaged: true };

  ensureLocalPaths(paths);
  assert.ok(existsSync(join(root, 'runtime', 'app-data', 'session')));
  const settings = join(root, 'config', 'settings.json');
  // One shipped file is still missing here. The refusal must leave no `settings.json` behind, or
  // the next start would take the half-made folder for a finished one.
  await assert.rejects(ensureSettings(paths), /model-settings/);
  assert.equal(existsSync(settings), false);

  writeFileSync(join(resources, 'config', 'model-settings.json'), '{}');
  await ensureSettings(paths);
  assert.equal(readFileSync(settings, 'utf8'), '{"shipped":true}');

  // The `config` folder stays when the file is deleted, and the folder alone is enough to prevent
  // another copy.
  rmSync(settings);
  await ensureSettings(paths);
  assert.equal(existsSync(settings), false);
});
