import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { ensureLocalPaths } from './paths.ts';

test('a packaged program gets its first settings once, and an existing settings folder is never changed', t => {
  const root = mkdtempSync(join(tmpdir(), 'vendara-'));
  t.after(() => rmSync(root, { recursive: true }));
  const resources = join(root, 'resources');
  mkdirSync(join(resources, 'config'), { recursive: true });
  writeFileSync(join(resources, 'config', 'settings.json'), '{"shipped":true}');
  const paths = { root, program: join(resources, 'app'), resources, packaged: true };

  const settings = join(root, 'config', 'settings.json');
  assert.throws(() => ensureLocalPaths(paths), /model-settings/);
  assert.equal(existsSync(settings), false);

  writeFileSync(join(resources, 'config', 'model-settings.json'), '{}');
  ensureLocalPaths(paths);
  assert.equal(readFileSync(settings, 'utf8'), '{"shipped":true}');
  assert.ok(existsSync(join(root, 'runtime', 'app-data', 'session')));

  rmSync(settings);
  ensureLocalPaths(paths);
  assert.equal(existsSync(settings), false);
});
