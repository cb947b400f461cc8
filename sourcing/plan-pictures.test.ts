/*
 * Checks which pictures of an offer go with its plan, and in what order. One prepared offer with
 * four SKUs is given different lists of images, and each selection is read as `kind name`, so that
 * a picture also shows the purpose for which it was taken.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SourcingImage, SourcingPreview } from '../contract/sourcing/preview.ts';
import { prepare } from './new-offer.ts';
import { selectedImages } from './plan-pictures.ts';
import { applyRows } from './row-edits.ts';
import { sampleOffer, sampleSku } from './test-offers.ts';

const MEGABYTE = 1024 * 1024;

test('the plan gets main pictures, one for each first value of the SKUs, then details', () => {
  const image = (kind: SourcingImage['kind'], name: string, size = 1): SourcingImage => ({
    kind,
    name,
    url: name,
    size,
    order: 0,
    sha256: '',
    status: 'saved',
    selected_for_ai: false,
  });
  const list = (kind: 'primary' | 'detail', count: number, size?: number) =>
    Array.from({ length: count }, (_, index) => image(kind, `${kind}${index}`, size));
  // Both 红 rows share a first value, so one picture covers them. The picture of 蓝 is already in as
  // a main one and isn't taken twice.
  const skus = [
    sampleSku(['红', '大'], { image: 'red' }),
    sampleSku(['红', '小'], { image: 'other red' }),
    sampleSku(['蓝', '大'], { image: 'primary1' }),
    sampleSku(['白', '大'], { image: 'white' }),
  ];
  const offer = prepare(sampleOffer({ skus }), { multiplier: 2, image_mode: 'product' });
  const select = (images: SourcingPreview['images'], preview = offer) =>
    selectedImages({ ...preview, images }).map(({ kind, name }) => `${kind} ${name}`);
  const own = [image('sku', 'red'), image('sku', 'other red'), image('sku', 'white')];
  const selected = select([...list('primary', 12), ...own, ...list('detail', 20)]);
  // Ten of the 12 main pictures and two of SKUs leave room for 13 of the 20 details.
  assert.equal(selected.length, 25);
  assert.deepEqual(selected.slice(9, 13), ['primary primary9', 'sku red', 'sku white', 'detail detail0']);
  // A product takes 100 MB. A smaller picture may still fit in.
  assert.deepEqual(select([...list('primary', 6, 19 * MEGABYTE), ...own]).slice(4), [
    ...['primary primary4', 'sku red', 'sku white'],
  ]);
  // Without 红-大, the next row that is sold stands for 红. 白 has no other row and gets no picture.
  const row_updates = ['红-大:1', '白-大:1'].map(row_key => ({ row_key, operation: 'exclude' as const }));
  assert.deepEqual(select(own, applyRows(offer, { row_updates })), ['sku other red']);
});
