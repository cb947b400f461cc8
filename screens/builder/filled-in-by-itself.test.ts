/*
 * Checks which values defaultsFor fills into a listing: SKU images that fit by name, the main
 * image for a lone SKU, and the publish date. The helper withDefaults lays the result over the
 * form as a fill-in would, so a test can feed one pass into the next. That matters because a SKU
 * carries marks from an earlier pass, which tell an image that was filled in from one that the
 * seller chose or removed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftAsset, DraftForm, DraftSku } from '../../contract/listings/drafts.ts';
import { testDraft } from '../../contract/listings/test-draft.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import { defaultsFor } from './filled-in-by-itself.ts';

/**
 * Passed in as the current day, so that the results don't depend on the clock.
 */
const TODAY = '2027-01-05';

/**
 * The first name has a space that the SKU value 白色L lacks, and 黑色 exists twice with different
 * endings, so that it fits no single image.
 */
const assets = ['白色 L.jpg', '黑色.jpg', '黑色.png'].map(
  (name): DraftAsset => ({ id: name, name, category: 'sku', file: name, sha256: '' }),
);

function sku(id: string, more: Partial<DraftSku>): DraftSku {
  return { ...emptySku(id), ...more };
}

function withDefaults(form: DraftForm, images = assets): DraftForm {
  // When nothing is to be filled in, defaultsFor returns null, and spreading null adds nothing.
  return { ...form, ...defaultsFor(testDraft({ form, assets: images }), TODAY) };
}

test('a SKU takes the image of its name, but not in place of a chosen one, and not again after it was taken away', () => {
  const image = (text: string, before: Partial<DraftSku> = {}) => {
    const skus = [sku('1', { value1: text, ...before })];
    return withDefaults({ publish_date: TODAY, skus }).skus?.[0];
  };
  const taken = image('白色L');
  assert.equal(taken?.image, '白色 L.jpg');
  // Two images have this name.
  assert.equal(image('黑色')?.image, '');
  assert.equal(image('白色L', { image: '黑色.jpg' })?.image, '黑色.jpg');
  // Spreading taken keeps the marks of the first pass. Without them, an emptied image would look
  // like one that was never filled in.
  assert.equal(image('白色L', { ...taken, image: '' })?.image, '');
  assert.equal(image('白色L', { ...taken, image: '黑色.jpg' })?.image, '黑色.jpg');
});

test('an image that has come with the name changes with it', () => {
  const named = [...assets, { ...assets[0], id: '蓝色.jpg', name: '蓝色.jpg' } as DraftAsset];
  const form = withDefaults({ skus: [sku('1', { value1: '白色L' })] }, named);
  const renamed = (value1: string) =>
    withDefaults({ ...form, skus: form.skus?.map(sku => ({ ...sku, value1 })) }, named).skus?.[0]?.image;
  assert.equal(renamed('蓝色'), '蓝色.jpg');
  // The image stays although the new value no longer equals the file's name.
  assert.equal(renamed('米白色 L码'), '白色 L.jpg');
});

test('the only SKU of a product takes its first main image, and gives it back when others come', () => {
  const main = ['正面', '侧面'].map(
    name => ({ ...assets[0], id: name, name, category: 'main' }) as DraftAsset,
  );
  const form = withDefaults({ skus: [sku('1', { value1: '红色' })] }, main);
  assert.equal(form.skus?.[0]?.image, '正面');
  const images = (skus: DraftSku[]) => withDefaults({ ...form, skus }, main).skus?.map(({ image }) => image);
  const [only = sku('1', {})] = form.skus ?? [];
  assert.deepEqual(images([{ ...only, image: '' }]), ['']);
  // 正面 was filled in only because the SKU stood alone, so a second SKU empties it again. 侧面 in the
  // next check differs from what was filled in, so it counts as chosen and stays.
  assert.deepEqual(images([only, sku('2', { value1: '蓝色' })]), ['', '']);
  assert.deepEqual(images([{ ...only, image: '侧面' }, sku('2', {})]), ['侧面', '']);
  // It had the name of this image before the seller has corrected it.
  assert.deepEqual(images([{ ...only, image: '侧面', named_image: '侧面' }, sku('2', {})]), ['侧面', '']);
});

test('a day that is missing or over becomes today, and a later one stays', () => {
  for (const [day, expected] of [
    ['', TODAY],
    ['2027-01-04', TODAY],
    ['2027-02-01', '2027-02-01'],
  ])
    assert.equal(withDefaults({ publish_date: day, skus: [] }).publish_date, expected);
  // Null and not an empty object: fillInDefaults calls the editor only for a result that is
  // truthy.
  assert.equal(defaultsFor(testDraft({ form: { publish_date: TODAY, skus: [] }, assets }), TODAY), null);
});
