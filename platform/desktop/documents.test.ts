/*
 * Opens a small PDF through a real desktop and checks both ways of showing it: in a window of the
 * program, and by the system's own opener. The two tests share one temporary folder, one desktop
 * and one file with an awkward name. The second test puts its own xdg-open script into that
 * folder, so it can see what the opener is given and choose how it ends.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { pageOf } from './index.ts';
import { testDesktop, testWindow } from './test-desktop.ts';

const folder = mkdtempSync(join(tmpdir(), 'documents-'));
after(() => rmSync(folder, { recursive: true }));
// Windows allows no such quotes in names.
const quotes = process.platform === 'win32' ? "''" : '""';
/**
 * The name has what breaks careless quoting. Unencoded, the # would end the path of an address,
 * and a shell would run the part in $( ).
 */
const path = join(folder, `说明 ${quotes}$(touch x) #1.pdf`);
writeFileSync(
  path,
  '%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n2 0 obj<</Type/Pages/Kids[]/Count 0>>endobj\ntrailer<</Root 1 0 R>>',
);

const desktop = testDesktop();

test('a document window shows its file and its title, and can load nothing else', async () => {
  const window = await testWindow(desktop);
  // Before Puppeteer is connected: it would start the stopped windows itself.
  await desktop.openDocumentWindow({ title: '连接说明', path, width: 1000, height: 800 });
  const main = await pageOf(window);
  const viewer = await main.browser().waitForTarget(target => target.url().includes('vendara-document'));
  const page = await viewer.page();
  assert.ok(page);
  await page.waitForFunction(`document.title === '连接说明'`);
  await page.waitForFunction('outerWidth === 1000 && outerHeight === 800');
  const shown = await main.browser().waitForTarget(target => target.url().endsWith('.pdf'));
  // The slice drops the folder and the separator after it, which leaves the bare file name.
  // Decoding has to give back that name exactly.
  assert.equal(decodeURIComponent(shown.url()), `https://vendara-document/${path.slice(folder.length + 1)}`);

  const { href } = new URL(page.url());
  await page.evaluate(`location.href = 'https://example.com/'; 0`);
  await page.evaluate(`document.querySelector('iframe').src = 'https://example.com/'; 0`);
  assert.equal(page.url(), href);
  // No file has this path, so reading it fails before a window is opened.
  await assert.rejects(desktop.openDocumentWindow({ title: '', path: `${path}x`, width: 1, height: 1 }));
});

test('the system gets the path unchanged, and a missing program is reported', {
  skip: process.platform === 'win32' && 'Windows has its own way to open files',
}, async () => {
  const opener = join(folder, 'xdg-open');
  const { PATH } = process.env;
  // The folder comes first, so that the script written below is found before a real xdg-open.
  process.env.PATH = `${folder}:${PATH}`;
  after(() => {
    process.env.PATH = PATH;
  });
  writeFileSync(opener, `#!/bin/sh\nprintf %s "$1" > "${folder}/opened"\n`);
  chmodSync(opener, 0o755);
  await desktop.openWithSystem(path);
  assert.equal(readFileSync(join(folder, 'opened'), 'utf8'), path);
  // Overwriting keeps the file's mode, so it is still executable. Any exit code but 0 gives the
  // same message as a program that can't be started.
  writeFileSync(opener, '#!/bin/sh\nexit 3\n');
  await assert.rejects(desktop.openWithSystem(path), { message: '这台电脑没有能打开这个文件的程序' });
});
