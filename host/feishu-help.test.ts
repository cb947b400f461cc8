/*
 * Checks how openFeishuHelp chooses between the system's program and a window of our own. Stubs
 * stand in for the desktop, while findPaths supplies the real folders, so the manual itself must
 * exist.
 */
import assert from 'node:assert/strict';
import { basename } from 'node:path';
import { test } from 'node:test';
import { openFeishuHelp } from './feishu-help.ts';
import { findPaths } from './paths.ts';

test('the manual opens in our own window only when the system has no program for it', async () => {
  const windows: string[] = [];
  const openDocumentWindow = async ({ path }: { path: string }) => {
    windows.push(basename(path));
  };
  const withProgram = { openWithSystem: async () => {}, openDocumentWindow };
  assert.deepEqual(await openFeishuHelp(withProgram, findPaths()), { opened: true, mode: 'system' });
  assert.deepEqual(windows, []);

  const without = { openWithSystem: () => Promise.reject(new Error('no program')), openDocumentWindow };
  assert.deepEqual(await openFeishuHelp(without, findPaths()), { opened: true, mode: 'window' });
  assert.deepEqual(windows, ['飞书连接说明.pdf']);

  // This program never fails, so the rejection comes from the file check: packaged paths look in
  // the resources folder.
  await assert.rejects(openFeishuHelp(withProgram, { ...findPaths(), packaged: true }));
});

test('the manual also opens when the system reports its error late', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const program = Promise.withResolvers<void>();
  const window = Promise.withResolvers<void>();
  const answer = openFeishuHelp(
    { openWithSystem: () => program.promise, openDocumentWindow: async () => window.resolve() },
    findPaths(),
  );
  // Reaches the answer limit while the program's promise is still open, so the answer is "system".
  t.mock.timers.tick(3_000);
  assert.deepEqual(await answer, { opened: true, mode: 'system' });
  // The mocked clock stands still, so this failure still counts as late and opens the window.
  program.reject(new Error('no program'));
  await window.promise;
});
