/*
 * Checks which SKUs `withSkusByName` gives to photos, judging by file names alone and beside what
 * is already stated. Each case builds rows and photos, and compares the result of `skusOf` for
 * each photo, so that stated SKUs are covered as well as found ones.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TemplateSku } from '../../../../contract/products/template.ts';
import { templateRows } from '../new-product-skus.ts';
import { type IntakePhoto, skusOf } from './photo-role-and-skus.ts';
import { withSkusByName } from './skus-by-name.ts';

/**
 * By default a front photo about which nothing is stated, so its name may decide. `known`
 * overrides single fields.
 */
const photo = (name: string, known: Partial<IntakePhoto> = {}): IntakePhoto => ({
  ref_key: name,
  name,
  otherNames: [],
  size: 1,
  handed: null,
  role: 'product_front',
  sku_ids: [],
  manual_override: false,
  sku_manual_override: false,
  template: { hasRole: false, sku_ids: [] },
  named_skus: [],
  ...known,
});

/** From row 1 on. */
const rowsOf = (skus: [specification: string, unit: string, lid?: string][]) =>
  templateRows(
    skus.map(([specification, unit, lid = ''], index) => {
      // The row number makes the key that the cases expect: the first SKU becomes `row-1`.
      return { row: index + 1, specification, unit, lid, quantity: 1, code: '' } as TemplateSku;
    }),
  );

test('photos find their SKUs by the names of their files', () => {
  const colors: [string, string][] = [
    ['雾霾蓝 M', '件'],
    ['雾霾蓝 L', '件'],
    ['杏色 M', '件'],
  ];
  // `found` has one entry for each photo, in order, with its SKUs joined by commas and '' for
  // none. With `colors`, 雾霾蓝 fits both sizes and gives `row-1,row-2`, while 杏色 fits only `row-3`.
  const cases: [skus: Parameters<typeof rowsOf>[0], photos: IntakePhoto[], found: string[]][] = [
    [[['橙色 350', 'ml']], [photo('橙色350ML.jpg'), photo('主图.jpg')], ['row-1', '']],
    [[['2.5L 白色 USB款', '台']], [photo('2.5l白色usb款.png')], ['row-1']],
    [colors, [photo('雾霾蓝.jpg'), photo('杏色.jpg')], ['row-1,row-2', 'row-3']],
    [
      [
        ['M 杏色', '件'],
        ['L 杏色', '件'],
      ],
      [photo('杏色.jpg')],
      ['row-1,row-2'],
    ],
    [
      [
        ['32cm', '口', '无盖'],
        ['32cm', '口', '带盖'],
      ],
      [photo('32cm带盖.jpg'), photo('32cm.jpg')],
      ['row-2', 'row-1'],
    ],
    // What somebody has said counts more, also that a photo shows no SKU or isn't used.
    [
      colors,
      [photo('杏色.jpg', { sku_manual_override: true }), photo('雾霾蓝.jpg', { sku_ids: ['row-3'] })],
      ['', 'row-3'],
    ],
    [colors, [photo('杏色.jpg', { role: 'unused', manual_override: true })], ['']],
    [
      colors,
      [photo('杏色.jpg'), photo('合照.jpg', { template: { hasRole: false, sku_ids: ['row-3'] } })],
      ['', 'row-3'],
    ],
  ];
  // The file names serve as the message, to tell which case failed.
  for (const [skus, photos, found] of cases)
    assert.deepEqual(
      withSkusByName(photos, rowsOf(skus)).map(photo => skusOf(photo).join()),
      found,
      photos.map(({ name }) => name).join(),
    );
});
