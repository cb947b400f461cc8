/*
 * Drives the recognition command through a started sidecar, first with photos and then with SKU
 * texts. Every photo request is the same except for the file name, so differences in role and
 * score come from the name alone. The SKU requests then check which units and quantities are kept,
 * combined or read from the specification.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  IntakeSku,
  PhotoOrder,
  RecognizedPhoto,
  RecognizedSkus,
  SkuTextOrder,
} from '../contract/products/photo-recognition.ts';
import { startSidecar, testRoot, writeScript } from './test-process.ts';

test('photos get a role by their names, and SKUs keep what was known about them', async t => {
  const root = testRoot();
  writeScript(root, { model_ms: 50 });
  const sidecar = startSidecar(t, root);
  const sku = (ref_key: string, source_unit: string): IntakeSku => ({
    ref_key,
    id: null,
    source_template_row: '',
    source_origin: '',
    title_context: '',
    source_specification: '白色',
    source_quantity: 2,
    source_unit,
  });
  const recognize = async (name: string) => {
    const dimensions = { width: 800, height: 800 };
    // The empty data is enough, because the role and score are worked out without the picture's
    // content.
    const image = { ref_key: 'p1', name, data: '', sha256: 'a1', mime: 'image/png', dimensions };
    const order: PhotoOrder = { mode: 'image', image, text: '', skus: [sku('s1', '套')] };
    return (await sidecar.invoke('builder.product_intake_recognize', order)) as RecognizedPhoto;
  };
  const names = ['1.jpg', '主图.png', '白色.png', '背面.png', '袖口细节.jpg', '风格1.png', '检测报告.jpg'];
  // Several products can be recognized at the same time.
  const photos = await Promise.all(names.map(recognize));
  // Promise.all keeps the order of the names, so each role lines up with its photo whichever
  // answer comes first.
  assert.deepEqual(
    photos.map(({ role_candidate }) => role_candidate),
    [
      ...['product_primary', 'product_primary', 'product_primary', 'product_back'],
      ...['product_detail', 'style_reference', 'qualification'],
    ],
  );
  // 主图.png scores 0.99, 1.jpg the usual 0.9, and 白色.png 0.8 because it names the SKU's
  // specification. A missing score would fail the comparison below.
  const [numbered = 0, main = 0, ofSku = 0] = photos.map(({ primary_score }) => Number(primary_score));
  assert.ok(main > numbered && numbered > ofSku, 'the photo that shows only one SKU is the last choice');

  const units = async (...skus: IntakeSku[]) => {
    const order: SkuTextOrder = { mode: 'text', text: '', skus, images: [] };
    return (await sidecar.invoke('builder.product_intake_recognize', order)) as RecognizedSkus;
  };
  // The blank unit of s2 is skipped, so it doesn't compete with 套.
  const { sku_candidates, common_unit } = await units(sku('s1', '套'), sku('s2', ''));
  assert.equal(common_unit, '套');
  assert.deepEqual(sku_candidates?.[0], {
    ref_key: 's1',
    source_specification: '白色',
    source_quantity: 2,
    source_unit: '套',
  });
  // Two different units have no common one, so the answer falls back to 件.
  assert.equal((await units(sku('s1', '套'), sku('s2', '个'))).common_unit, '件');

  const specifications = ['蓝色 2条', '白色 1.5米', '双碗'];
  const said = specifications.map(source_specification => {
    // A count is read from the words only while the quantity is null and the unit is blank or the
    // same.
    return { ...sku(source_specification, ''), source_specification, source_quantity: null };
  });
  const { sku_candidates: read = [], common_unit: counted } = await units(...said);
  assert.equal(counted, '条');
  // In 1.5米 the 5 follows a point, not a space or separator, and 双碗 has no digits, so both stay
  // unknown.
  assert.deepEqual(
    read.map(({ source_quantity, source_unit }) => [source_quantity, source_unit]),
    [
      [2, '条'],
      [null, ''],
      [null, ''],
    ],
  );
});
