/*
 * Checks the search for a browser with made-up environments and empty files, so the result doesn't
 * depend on what this machine has installed. The second test relies on the chromium file that the
 * first one leaves in the shared folder.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { findBrowser } from './index.ts';

const folder = mkdtempSync(join(tmpdir(), 'browsers-'));
after(() => rmSync(folder, { recursive: true }));

function install(...path: string[]): string {
  const program = join(folder, ...path);
  mkdirSync(dirname(program), { recursive: true });
  // An empty file is enough, because the search only asks whether the path exists.
  writeFileSync(program, '');
  return program;
}

test('the chosen browser is preferred, then Edge, then the others', () => {
  const chosen = install('own', 'browser');
  const chrome = install('local', 'Google/Chrome/Application/chrome.exe');
  const edge = install('x86', 'Microsoft/Edge/Application/msedge.exe');
  const chromium = install('bin', 'chromium');
  // ProgramFiles is left out, so a missing variable has to be skipped.
  const windows = { 'ProgramFiles(x86)': join(folder, 'x86'), LOCALAPPDATA: join(folder, 'local') };
  const path = { PATH: [join(folder, 'nothing'), join(folder, 'bin')].join(delimiter) };

  // Each of the Windows calls takes away the winner of the one before. Edge wins although Chrome
  // is installed too.
  assert.equal(findBrowser({ platform: 'win32', env: { ...windows, VENDARA_BROWSER: chosen } }), chosen);
  assert.equal(findBrowser({ platform: 'win32', env: windows }), edge);
  assert.equal(findBrowser({ platform: 'win32', env: { LOCALAPPDATA: windows.LOCALAPPDATA } }), chrome);
  assert.equal(findBrowser({ platform: 'linux', env: path }), chromium);
});

test('without a browser, the error says how to install one', () => {
  assert.throws(() => findBrowser({ platform: 'win32', env: {} }), /请先安装 Microsoft Edge/);
  assert.throws(() => findBrowser({ platform: 'linux', env: { PATH: folder } }), /apt-get install chromium/);
  // Chromium can be found on this PATH, yet a chosen browser that is gone is an error and not a
  // reason to take another.
  const env = { VENDARA_BROWSER: join(folder, 'gone'), PATH: join(folder, 'bin') };
  assert.throws(() => findBrowser({ platform: 'linux', env }), /VENDARA_BROWSER.+gone/);
});
