/*
 * Checks that `readImages` returns the images of a receipt unchanged, or throws a message that
 * names the fault. The helpers build a set that is valid for two SKUs, and each case spoils one
 * thing in it. The input holds no image plan, so the fixed numbers and sizes apply. The second
 * test is about certificates, which depend on the order, the draft and the store's finding
 * together.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftAsset } from '../../../../contract/listings/drafts.ts';
import type { DeliveredAsset, ProductionInput } from '../../../../contract/products/orders.ts';
import type { PreparationRecord } from '../../../../contract/products/preparation.ts';
import { emptySku } from '../../../../contract/skus/new-sku.ts';
import { newPreparation } from '../../create-product.ts';
import { qualificationSignature } from '../../product-basics/certificates.ts';
import type { ProductDraft } from '../../record.ts';
import { storeFinding } from '../../test-product.ts';
import { readImages } from './image-checks.ts';

type Images = Record<string, unknown>[];

const FORM = { skus: [emptySku('s1'), emptySku('s2')] } as unknown as ProductDraft['form'];

function image(kind: DeliveredAsset['kind'], order: number, more: object = {}) {
  // Certificates get the square size here too, so `CERTIFICATE` sets its own.
  const [width, height] = kind === 'detail' ? [750, 1000] : [1024, 1024];
  // The path is made from the arguments, before `more` is spread over the result. An image whose
  // kind is replaced through `more` keeps its old path.
  const path = `${kind}/${order}.jpg`;
  return {
    kind,
    order,
    path,
    sha256: 'a',
    width,
    height,
    visual_checked: true,
    visual_evidence: '已看图',
    ...more,
  };
}

function images(kind: DeliveredAsset['kind'], count: number) {
  return Array.from({ length: count }, (_, index) => image(kind, index + 1));
}

const MAIN = images('main', 10);
const SKUS = [image('sku', 1, { sku_ids: ['s1'] }), image('sku', 2, { sku_ids: ['s2'] })];
const CERTIFICATE = image('qualification', 1, {
  width: 300,
  height: 400,
  original_document: '原件',
  source_evidence: '品牌方',
});

function read(
  assets: unknown,
  preparation: PreparationRecord = {},
  input: ProductionInput = {},
  present: DraftAsset[] = [],
) {
  // By default no certificate is needed. `preparation` is spread last, so a test can replace this.
  const qualification = { status: 'not_applicable', source: '' } as const;
  return readImages(
    { assets },
    input,
    { ...newPreparation('箱子', ''), qualification, ...preparation },
    { form: FORM, assets: present },
  );
}

test('a receipt needs a complete set of images, each with its place and its size', () => {
  const detail = images('detail', 1);
  // The kinds may come in any order. The second set also has the highest number of detail images,
  // 15, and a certificate that nobody asked for.
  for (const complete of [
    [...MAIN, ...detail, ...SKUS],
    [...SKUS, ...images('detail', 15), ...MAIN, CERTIFICATE],
  ])
    assert.deepEqual(read(complete), complete);

  // Only the first main image is missing here, so a case can put a spoiled one in its place. With
  // order 3 there are two images at 3. With order 11 there are still ten, but they run from 2 to
  // 11 instead of 1 to 10.
  const rest = [...MAIN.slice(1), ...detail, ...SKUS];
  // Too many images get the same message as none. The kind `constructor` is a name that plain
  // objects inherit, so looking it up among the known kinds must not succeed.
  const cases: [assets: Images | undefined, message: RegExp][] = [
    [undefined, /缺少真实图片成果/],
    [[], /缺少真实图片成果/],
    [images('main', 251), /缺少真实图片成果/],
    [[image('main', 1, { visual_checked: 'true' }), ...rest], /视觉审核依据缺失/],
    [[image('main', 1, { kind: 'constructor' }), ...rest], /分类、顺序或视觉/],
    [[image('main', 3), ...rest], /图片顺序重复/],
    [[image('main', 11), ...rest], /需要10张主图/],
    [rest, /需要10张主图/],
    [[...MAIN, ...images('detail', 16), ...SKUS], /1至15张详情图/],
    [[image('main', 1, { height: 1023 }), ...rest], /主图必须1024×1024/],
    [[...MAIN, image('detail', 1, { height: 900 }), ...SKUS], /详情切片尺寸/],
    [[image('main', 1, { path: 'a.gif' }), ...rest], /图片类型或哈希不匹配/],
    [[...MAIN, ...detail, image('sku', 1)], /缺少SKU映射/],
    [[...MAIN, ...detail, ...SKUS, image('sku', 3, { sku_ids: ['s1'] })], /SKU映射错误或重复/],
    [[...MAIN, ...detail, image('sku', 1, { sku_ids: ['s1', 's3'] })], /SKU映射错误或重复/],
    [[...MAIN, ...detail, ...SKUS.slice(1)], /每个SKU必须有明确图片/],
    [[...MAIN, ...detail, ...SKUS, image('qualification', 1)], /资质图片缺少原件/],
  ];
  // The message is compared as well, because a set could otherwise be refused for a fault that the
  // case isn't about.
  for (const [assets, message] of cases) assert.throws(() => read(assets), message);
});

test('images are taken unless they lack a certificate that was ordered with them', () => {
  const complete = [...MAIN, ...images('detail', 1), ...SKUS];
  const required = { qualification: { status: 'required', source: '类目规则' } } as const;
  // The requirement alone doesn't stop a receipt. The order's input must also hold an attachment
  // with this role.
  const ordered = { ...required, attachments: [{ id: 'c', name: '', sha256: '', role: 'qualification' }] };
  assert.throws(() => read(complete, required, ordered), /缺少要求的真实资质/);
  assert.equal(read([...complete, CERTIFICATE], required, ordered).length, complete.length + 1);
  // A certificate that is already among the draft's assets counts, so the receipt needn't bring
  // one.
  const present: DraftAsset = { id: 'a1', category: 'qualification', name: '', file: '', sha256: '' };
  assert.equal(read(complete, required, ordered, [present]).length, complete.length);
  // What the store's own page says counts more than what the seller has entered.
  const signature = qualificationSignature(FORM);
  const clear = storeFinding({ status: 'clear', issues: [], signature });
  assert.equal(
    read(complete, { ...required, platform_qualification: clear }, ordered).length,
    complete.length,
  );

  // All of this is settled before the listing is published.
  const blocked = storeFinding({ status: 'blocked', issues: ['缺少质检报告'], signature });
  const open: PreparationRecord[] = [
    required,
    { qualification: { status: 'unknown', source: '' } },
    { platform_qualification: blocked },
  ];
  // No input is passed, so no certificate was ordered with these images. They are taken even when
  // the store's finding is `blocked`.
  for (const preparation of open) assert.equal(read(complete, preparation).length, complete.length);
});
