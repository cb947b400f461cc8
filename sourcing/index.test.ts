/*
 * Runs the sourcing service with `invoke` answered by the tests themselves. They cover what a
 * preview says of lost pictures, when a kept offer stops waiting for a decision, and how sparse
 * lists are filled in. What the service should find on disk has to be written below `root` before
 * it is asked.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Invoke } from '../contract/commands/index.ts';
import type { SourcingImage } from '../contract/sourcing/preview.ts';
import type { SourcingRecord } from '../contract/sourcing/records.ts';
import { create } from './index.ts';
import { prepare } from './new-offer.ts';
import { pictureFolder } from './pictures.ts';
import { sampleOffer } from './test-offers.ts';
import { openUndecidedOffers } from './undecided-offers.ts';

test('an offer whose pictures were deleted opens with the others, and says so', async t => {
  const root = mkdtempSync(join(tmpdir(), 'offers-'));
  t.after(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));
  const image = { kind: 'primary', status: 'saved', url: '', order: 0, size: 1, sha256: '' } as const;
  // One name for each outcome: a file in the offer's folder, a file that is gone, and a path that
  // leads out of the folder.
  const names = ['there.jpg', 'deleted.jpg', '../record.json'];
  const images: SourcingImage[] = names.map(name => ({ ...image, name, selected_for_ai: true }));
  const offer = sampleOffer();
  const payload = {
    ...prepare(offer, { multiplier: 2, image_mode: null }),
    images,
    omitted: ['主图 1 张下载失败'],
  };
  const folder = pictureFolder(root, offer.id);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'there.jpg'), 'picture');
  // This file does exist, so the null for the third picture comes from its place or kind and not
  // from its absence.
  writeFileSync(join(folder, '..', 'record.json'), 'no picture');

  const sourcing = create({
    root,
    send() {},
    ask: async () => 0,
    comeBack: async () => {},
    invoke: (async type => {
      assert.equal(type, 'sourcing1688.record_get');
      return { id: 'a', payload };
    }) as Invoke,
  });
  const { images: shown, omitted } = await sourcing.preview('a');
  assert.deepEqual(
    shown.map(({ src }) => src),
    [`runtime/sop-api/source-reads/1688/${offer.id}/there.jpg`, null, null],
  );
  // The notice about files is added behind what the record already says, once for both lost
  // pictures.
  assert.deepEqual(omitted, ['主图 1 张下载失败', '图片文件未找到或格式不支持']);
  // The address is checked before any window is opened, so this rejects without a browser.
  await assert.rejects(sourcing.open('https://elsewhere.example/offer/1.html'), /只允许打开1688商品详情链接/);
});

test('an offer no longer waits when its decision was stored just before the program ended', async t => {
  const root = mkdtempSync(join(tmpdir(), 'offers-'));
  t.after(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));
  const preview = prepare(sampleOffer(), { multiplier: 2, image_mode: 'product' });
  const undecided = openUndecidedOffers(root);
  undecided.keep({ offer: preview, links: [] });
  // The offer has to be on disk before a service with the same root is expected to know of it.
  await undecided.stored();

  let record: Partial<SourcingRecord> | undefined;
  const sourcing = create({
    root,
    send() {},
    ask: async () => 0,
    comeBack: async () => {},
    invoke: (async () => record ?? assert.fail('采集记录不存在')) as Invoke,
  });
  const awaited = async () => (await sourcing.status()).awaiting_record_id;
  // The lookup rejects here, and `status` takes a failed lookup as undecided, so the offer goes on
  // waiting.
  assert.equal(await awaited(), preview.record_id);
  // `invoke` reads this variable at each call, so the same service now finds a record and releases
  // the offer.
  record = { id: preview.record_id, status: 'queued' };
  assert.equal(await awaited(), '');
});

test('a list without what only some sidecars tell is shown with all else', async () => {
  const row = {
    id: 'a',
    status: 'failed',
    plan_id: '',
    offer_id: '1',
    title: '杯刷',
    created_at: '',
    thumbnail: null,
  };
  const sourcing = create({
    root: tmpdir(),
    send() {},
    ask: async () => 0,
    comeBack: async () => {},
    invoke: (async () => ({ items: [row] })) as Invoke,
  });
  // The missing texts become empty strings, the total falls back to the number of items, here 1,
  // and the summary to an empty object.
  const { items, total, queue_summary } = await sourcing.list({});
  assert.deepEqual([items[0]?.cost, items[0]?.failure_reason, total, queue_summary], ['', '', 1, {}]);
});
