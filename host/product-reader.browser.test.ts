/*
 * Opens the product reader on played sites, presses the shortcut in its window, and compares the
 * message and the saved file.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { foreignPageOf } from '../platform/desktop/foreign-window.ts';
import type { Question } from '../platform/desktop/index.ts';
import { openSites } from '../tests/setup/sites/index.ts';
import { productLink } from '../tests/setup/sites/marketplace.ts';
import { openProductReader } from './product-reader.ts';

test('Ctrl+Shift+S keeps the page of the reading window, and says where', async t => {
  const root = mkdtempSync(join(tmpdir(), 'host-reader-'));
  const sites = await openSites();
  const told: string[][] = [];
  const reader = openProductReader({
    comeBack: async () => {},
    root,
    desktop: {
      async ask({ title, message }: Question) {
        // The reader offers a single button and ignores which one was chosen, so 0 will do.
        told.push([title, message]);
        return 0;
      },
      openWithSystem: async () => {},
    },
    log: () => {},
  });
  t.after(async () => {
    // The reader closes first, because its browser profile lies in the folder that is removed
    // last.
    await reader.close();
    await sites.close();
    rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  });

  // The read fails for want of a login, but its window stays open. The login page in it is what
  // gets saved.
  await assert.rejects(reader.read(productLink('582914407315')), /请先在商品窗口登录/);
  const page = await foreignPageOf(join(root, 'runtime/app-data/product-reader'));
  await page.keyboard.down('Control');
  await page.keyboard.down('Shift');
  await page.keyboard.press('KeyS');
  // Nothing returns the export's promise to the test. The message comes after the file is written,
  // so its arrival is the sign to go on.
  while (told.length === 0) await new Promise(setImmediate);
  const [[title, path = ''] = []] = told;
  assert.equal(title, '页面 HTML 已保存');
  assert.match(readFileSync(path, 'utf8'), /^<!DOCTYPE html>\n<html.+手机登录/s);
});
