import assert from 'node:assert/strict';
import { basename } from 'node:path';
import { test } from 'node:test';
import { openFeishuHelp } from './feishu-help.ts';
import { findPaths } from './paths.ts';

test('the manual opens in a window of its own only where the system has no program for it', async () => {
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

  await assert.rejects(openFeishuHelp(withProgram, { ...findPaths(), packaged: true }));
});
