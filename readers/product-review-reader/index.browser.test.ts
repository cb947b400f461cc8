import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { isComplaint } from '../../contract/product-reference.ts';
import { type ForeignWindow, openForeignWindow } from '../../platform/desktop/foreign-window.ts';
import { openSites, type Sites } from '../../tests/setup/sites/index.ts';
import { productLink } from '../../tests/setup/sites/marketplace.ts';
import type { ReviewArea } from '../../tests/setup/sites/review-pages.ts';
import { read } from './index.ts';

const ID = '582914407315';

const profile = mkdtempSync(join(tmpdir(), 'review-reader-'));
let sites: Sites;
let window: ForeignWindow;

before(async () => {
  sites = await openSites();
  window = await openForeignWindow({ profile, title: '', width: 1100, height: 820, mayOpen: () => true });
  await window.load('https://mobile.yangkeduo.com/login');
});

after(async () => {
  await window.close();
  await sites.close();
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
});

const READ = '已读取当前负面标签可见样本';
const CASES: [ReviewArea, status: string, complaints: string, reviews: number][] = [
  ['preview', READ, '差评 36、破损 12、有异味 9', 3],
  ['shown', READ, '差评 36、破损 12、有异味 9', 3],
  ['folded', READ, '差评 36、破损 12、有异味 9', 3],
  ['wide', READ, '差评 36、破损 12、有异味 9', 3],
  ['slow', READ, '差评 36、破损 12、有异味 9', 3],
  // Of the first hundred, one is there twice.
  ['many', READ, '差评 36、破损 12、有异味 9', 99],
  ['covered', '已显示负面标签，筛选状态未确认', '差评 36、破损 12、有异味 9', 0],
  ['content', '没有负面标签', '', 0],
  ['none', '没有认出评价标签', '', 0],
];

for (const [area, status, complaints, reviews] of CASES)
  test(`what buyers complain about: ${area}`, async () => {
    await window.load(`${productLink(ID)}&reviews=${area}`);
    const found = await read(window, ID, () => {});
    const told = found.tags.filter(isComplaint).map(({ label, count_text }) => `${label} ${count_text}`);
    assert.deepEqual([found.status, told.join('、'), found.items.length], [status, complaints, reviews]);
    // No praise is taken for a complaint.
    assert.ok(found.items.every(({ text }) => /裂|刺鼻|更小/.test(text)));
  });
