import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { foreignPageOf } from '../../platform/desktop/foreign-window.ts';
import { openSites, type Sites } from '../../tests/setup/sites/index.ts';
import { offerLink, SEARCH_LINK } from '../../tests/setup/sites/wholesale.ts';
import { createOfferReader } from './index.ts';

const root = mkdtempSync(join(tmpdir(), 'offer-reader-'));
const profile = join(root, 'runtime', 'app-data', 'sourcing-1688');
const reader = createOfferReader({ root });
let sites: Sites;

before(async () => {
  sites = await openSites();
});

after(async () => {
  await reader.close();
  await sites.close();
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
});

async function clickThrough(selector: string): Promise<void> {
  const page = await foreignPageOf(profile);
  await Promise.all([page.waitForNavigation(), page.click(selector)]);
}

test('try', async () => {
  await reader.open();
  console.log(await reader.status());
  await assert.rejects(reader.readOffer(offerLink('712034518806')), /登录/);
  const page = await foreignPageOf(profile);
  await page.screenshot({ path: '/tmp/offers-login.png' });
  await page.type('[name=name]', 'a');
  await clickThrough('#login');
  await page.screenshot({ path: '/tmp/offers-detail.png' });
  console.log(await reader.status());
  for (const id of [
    '712034518806',
    '698215540317',
    '655871203994',
    '721990463158',
    '687402115523',
    '734560982271',
  ]) {
    console.time(id);
    console.dir(await reader.readOffer(offerLink(id)), { depth: 9 });
    console.timeEnd(id);
  }
  await reader.getWindow()?.load(SEARCH_LINK);
  await page.screenshot({ path: '/tmp/offers-search.png' });
  await page.click('.search-offer-wrapper a');
  await new Promise(r => setTimeout(r, 2000));
  console.log(
    await reader.getWindow()?.history(),
    sites.asked.filter(a => !a.includes('alicdn')),
  );
});
