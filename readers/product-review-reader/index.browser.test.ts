/*
 * Runs the review reader in real windows against local test sites. The first test goes through the
 * layouts of the review area one after the other in a single window. The other two go through the
 * product reader, which picks SKUs first and then collects the reviews. The tests run at the same
 * time and share the sites, so they use separate profiles and links. The sites must be open before
 * the first test and are closed after the last.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, describe, type TestContext, test } from 'node:test';
import { isComplaint } from '../../contract/products/buyer-complaints.ts';
import type { Goods } from '../../contract/products/marketplace-product.ts';
import { type ForeignWindow, openForeignWindow } from '../../platform/desktop/foreign-window.ts';
import { openSites, type Sites } from '../../tests/setup/sites/index.ts';
import { productLink } from '../../tests/setup/sites/marketplace.ts';
import type { ReviewArea } from '../../tests/setup/sites/review-pages.ts';
import { createReader } from '../product-reader/index.ts';
import { read } from './index.ts';

const ID = '582914407315';

/**
 * Holds the browser profiles of all tests. It is deleted at the end, with retries because files
 * may still be in use for a moment.
 */
const folder = mkdtempSync(join(tmpdir(), 'review-reader-'));
let sites: Sites;

before(async () => {
  sites = await openSites();
});

after(async () => {
  await sites.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

const READ = '已读取当前负面标签可见样本';
/**
 * The complaints are the labels and counts of the complaint tags, joined as the test does it.
 * 'covered' has those tags but none could be selected, so it expects no reviews; in 'content' no
 * tag is a complaint, and in 'none' no tags are recognised.
 */
const CASES: [ReviewArea, status: string, complaints: string, reviews: number][] = [
  ['preview', READ, '差评 36、破损 12、有异味 9', 3],
  ['shown', READ, '差评 36、破损 12、有异味 9', 3],
  ['folded', READ, '差评 36、破损 12、有异味 9', 3],
  ['wide', READ, '差评 36、破损 12、有异味 9', 3],
  ['slow', READ, '差评 36、破损 12、有异味 9', 3],
  // Of the first hundred, one is there twice.
  ['many', READ, '差评 36、破损 12、有异味 9', 99],
  ['covered', '已显示负面标签，筛选状态未确认', '差评 36、破损 12、有异味 9', 0],
  ['content', '没有认出负面标签', '', 0],
  ['none', '没有认出评价标签', '', 0],
];

/** A window in which the seller has logged in. */
async function openShop(profile: string): Promise<ForeignWindow> {
  const window = await openForeignWindow({
    profile,
    title: '',
    width: 1100,
    height: 820,
    mayOpen: () => true,
  });
  await window.load('https://mobile.yangkeduo.com/login');
  return window;
}

describe('what buyers complain about', { concurrency: true }, () => {
  test('is read as far as the page shows it, and no praise is taken for a complaint', async t => {
    const window = await openShop(join(folder, 'pages'));
    t.after(window.close);
    for (const [area, ...expected] of CASES) {
      await window.load(`${productLink(ID)}&reviews=${area}`);
      const { status, tags, items } = await read(window, ID, () => {});
      const complaints = tags.filter(isComplaint).map(({ label, count_text }) => `${label} ${count_text}`);
      // The area is on both sides only so that a failure names the layout.
      assert.deepEqual([area, status, complaints.join('、'), items.length], [area, ...expected]);
      assert.ok(
        items.every(({ text }) => /裂|刺鼻|更小/.test(text)),
        area,
      );
    }
  });

  /** The choice of SKUs is still open then, and covers the reviews. */
  async function readPicked(t: TestContext, link: string): Promise<Goods> {
    // A profile of its own for each call, as the tests run at the same time.
    const profile = mkdtempSync(join(folder, 'picker-'));
    // Logs in and closes the window before the reader gets the same profile.
    await (await openShop(profile)).close();
    const reader = createReader({ profile, writeDiagnostic: async () => true, exportPage: async () => {} });
    t.after(reader.close);
    return reader.read(link, { reviews: true });
  }

  test('is read also when the open choice of SKUs covers it', async t => {
    const { skus, reviewEvidence } = await readPicked(t, productLink('700000000006'));
    assert.deepEqual([skus?.length, reviewEvidence?.status], [2, READ]);
  });

  test('may be missing, and the product is read all the same', async t => {
    const link = `${productLink('700000000006')}&once`;
    const away = { status: 302, headers: { Location: 'https://elsewhere.example/' } };
    // The link is served normally at first and leads to another site once it has been asked for
    // more than once. The extra &once keeps this from touching the test above, which reads the
    // same product.
    sites.answer = ({ href }) =>
      href === link && sites.asked.filter(address => address === link).length > 1 ? away : undefined;
    const { skus, reviewEvidence } = await readPicked(t, link);
    assert.equal(skus?.length, 2);
    assert.match(reviewEvidence?.error ?? '', /拼多多以外的网站/);
  });
});
