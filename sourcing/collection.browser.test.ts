import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Invoke } from '../contract/commands/index.ts';
import type { SourcingPreview } from '../contract/sourcing/preview.ts';
import type { SourcingEvent, SourcingRecord } from '../contract/sourcing/records.ts';
import { foreignPageOf } from '../platform/desktop/foreign-window.ts';
import { createOfferReader } from '../readers/offer-reader/index.ts';
import { logIn, openSites, type Sites } from '../tests/setup/sites/index.ts';
import { offerLink, SEARCH_LINK } from '../tests/setup/sites/wholesale.ts';
import {
  CLOTH,
  CUP_BRUSH,
  HEADLAMP,
  KEYRING,
  SOCKS,
  SOUP_BOWL,
  STORAGE_BOX,
} from '../tests/setup/sites/wholesale-offers.ts';
import { type Collection, createCollection } from './collection.ts';
import { pictureFolder } from './pictures.ts';
import type { StepChange } from './plan-queue/records.ts';

const root = mkdtempSync(join(tmpdir(), 'collection-'));
const profile = join(root, 'runtime', 'app-data', 'sourcing-1688');
const reader = createOfferReader({ root });
let sites: Sites;
let collection: Collection;

/** What the collection has said and stored, oldest first. */
const presented: SourcingPreview[] = [];
const events: SourcingEvent[] = [];
const unread: string[] = [];
/** For how long it has waited between two reads. Nothing really waits, and only this time goes by. */
const waits: number[] = [];
let clock = 1_000_000;
let mayGoOn = true;

const answers: Record<string, unknown> = {
  'sourcing1688.settings_get': { multiplier: 2, image_mode: 'product' },
  'builder.category_recommend': [{ path: '家居日用>收纳整理 > 收纳箱' }],
};

function openCollection(): Collection {
  return createCollection({
    root,
    reader,
    openWindow: reader.open,
    invoke: (async type => structuredClone(answers[type])) as Invoke,
    records: {
      async take(step, _, change) {
        const { payload, failure_reason } = change as StepChange;
        unread.push(`${step} ${payload?.source.id} ${failure_reason}`);
        return {} as SourcingRecord;
      },
    },
    tell: event => void events.push(event),
    present: async preview => void presented.push(preview),
    comeBack: async () => {},
    mayGoOn: () => mayGoOn,
    async wait(ms) {
      waits.push(ms);
      clock += ms;
    },
    now: () => clock,
  });
}

async function until(isSo: () => unknown): Promise<void> {
  for (let tries = 0; !isSo(); tries += 1) {
    assert.ok(tries < 1500, `Nothing happened: ${isSo}`);
    await pause(20);
  }
}

/** The id of the offer that is presented next. */
async function nextOffer(): Promise<string | null | undefined> {
  await until(() => presented.length > 0);
  return presented.shift()?.source.id;
}

async function goTo(link: string): Promise<void> {
  await (await foreignPageOf(profile)).goto(link);
}

/** Settles when the window is back at the results in which the batch was ticked. */
async function showsResults(): Promise<void> {
  const page = await foreignPageOf(profile);
  await until(() => page.url() === SEARCH_LINK);
}

before(async () => {
  sites = await openSites();
  await reader.open();
  await goTo(SEARCH_LINK);
  await logIn(profile);
  collection = openCollection();
});

after(async () => {
  await reader.close();
  await sites.close();
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
});

test('a batch reads one offer after another, each when the seller has decided on the one before', async () => {
  const links = [STORAGE_BOX, CUP_BRUSH, KEYRING, SOCKS].map(offerLink);
  await goTo(offerLink(CUP_BRUSH));
  await assert.rejects(collection.start(links), /请在1688搜索结果页勾选商品/);
  await goTo(SEARCH_LINK);
  const refused: [links: unknown, message: RegExp][] = [
    [[], /请先勾选/],
    [
      Array.from({ length: 21 }, (_, id) => offerLink(String(id))),
      /一次最多采集 20 款商品，现在勾选了 21 款/,
    ],
    [[...links, 'https://elsewhere.example/offer/1.html'], /批量采集只接受商品详情链接/],
  ];
  for (const [links, message] of refused) await assert.rejects(collection.start(links), message);
  assert.equal(await collection.start([...links, `${links[0]}&again`]), 4);

  assert.equal(await nextOffer(), STORAGE_BOX);
  const { awaiting } = collection;
  assert.equal(awaiting?.category_path, '家居日用 → 收纳整理 → 收纳箱');
  assert.match(awaiting?.skus[0]?.image_name ?? '', /^[\da-f]{64}\.jpg$/);
  assert.equal(awaiting?.image_summary.ai_selected, 8);
  await assert.rejects(collection.readCurrent(), /上一款商品还没有决定/);
  const { batch_remaining, awaiting_record_id } = await collection.status();
  assert.deepEqual([batch_remaining, awaiting_record_id], [3, awaiting?.record_id]);

  collection.release('another');
  collection.release(awaiting_record_id);
  assert.equal(await nextOffer(), CUP_BRUSH);
  assert.deepEqual(waits, [0, 5000]);
  assert.equal(collection.stop(), 2);
  collection.release(String(collection.awaiting?.record_id));
  collection.resume();

  // Only a person can answer the check. The offer stays in the list, from where the seller can go back to it.
  await until(() => unread.length > 0);
  assert.match(String(unread.shift()), new RegExp(`miss ${KEYRING} .*请在1688窗口完成验证`));
  const { batch_paused, needs_verification } = await collection.status();
  assert.deepEqual([batch_paused, needs_verification], [true, true]);
  collection.resume();
  assert.equal(await nextOffer(), SOCKS);
  collection.release(String(collection.awaiting?.record_id));
  assert.deepEqual([unread, collection.isReading], [[], false]);
  // There the seller ticks the next ones.
  await showsResults();
});

test('a batch goes on after all that can come between', async () => {
  await goTo(SEARCH_LINK);
  await collection.start([STORAGE_BOX, CUP_BRUSH, SOCKS, SOUP_BOWL, CLOTH].map(offerLink));
  assert.equal(await nextOffer(), STORAGE_BOX);

  // The login is lost: the seller logs in again, and says so.
  const page = await foreignPageOf(profile);
  const login = (await page.cookies()).filter(({ name }) => name === 'sample_buyer');
  await page.deleteCookie(...login);
  collection.release(String(collection.awaiting?.record_id));
  await until(() => unread.length > 0);
  assert.match(String(unread.shift()), new RegExp(`miss ${CUP_BRUSH} .*请先在1688窗口登录`));
  assert.equal((await collection.status()).batch_paused, true);
  await logIn(profile);

  // An update is prepared. Nothing begins meanwhile.
  mayGoOn = false;
  collection.resume();
  assert.equal(collection.isReading, false);
  await assert.rejects(collection.readCurrent(), /正在准备安装更新/);
  mayGoOn = true;

  // The seller closes the window while it reads.
  collection.goOn();
  await until(() => collection.isReading);
  await assert.rejects(collection.readCurrent(), /正在采集另一款商品/);
  await reader.close();
  await until(() => unread.length > 0);
  assert.match(String(unread.shift()), new RegExp(`miss ${SOCKS} .*1688窗口已关闭`));
  assert.equal((await collection.status()).batch_paused, true);
  assert.equal(reader.getWindow(), null);

  // They go elsewhere in it. The next offer is read all the same.
  collection.resume();
  await until(() => reader.getWindow());
  const reading = await foreignPageOf(profile);
  await until(() => reading.url().includes(SOUP_BOWL));
  await reading.goto(SEARCH_LINK);
  assert.equal(await nextOffer(), CLOTH);
  assert.match(String(unread.shift()), new RegExp(`miss ${SOUP_BOWL} .*1688窗口打开了别的页面`));
  assert.deepEqual(unread, []);
});

test('what is left of a batch outlasts the end of the program, and goes on when the seller says so', async () => {
  collection.release(String(collection.awaiting?.record_id));
  await showsResults();
  await collection.start([STORAGE_BOX, CUP_BRUSH, SOCKS].map(offerLink));
  assert.equal(await nextOffer(), STORAGE_BOX);
  await collection.close();

  collection = openCollection();
  assert.equal((await collection.status()).batch_remaining, 2);
  collection.release(String(collection.awaiting?.record_id));
  assert.equal(collection.isReading, false);
  collection.resume();
  await until(() => collection.isReading);
  // The offer that was being read is read again.
  await collection.close();
  collection = openCollection();
  collection.resume();
  assert.equal(await nextOffer(), CUP_BRUSH);
  assert.equal(collection.stop(), 1);
});

test('logging out ends a read, also when only its pictures are missing', async () => {
  collection.release(String(collection.awaiting?.record_id));
  await goTo(offerLink(HEADLAMP));
  sites.answer = ({ pathname }) => (pathname.endsWith('.jpg') ? new Promise(() => {}) : undefined);
  const reading = assert.rejects(collection.readCurrent(), /采集已停止/);
  await until(() => existsSync(pictureFolder(root, HEADLAMP)));
  await collection.logout();
  await reading;
  assert.equal((await collection.status()).batch_remaining, 0);
  assert.deepEqual(
    [presented, unread, collection.awaiting, collection.isReading],
    [[], [], undefined, false],
  );
});
