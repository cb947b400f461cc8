import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  IntakeSku,
  PhotoOrder,
  RecognizedPhoto,
  RecognizedSkus,
  SkuTextOrder,
} from '../contract/photo-recognition.ts';
import { startSidecar, testRoot, writeScript } from './test-process.ts';

test('photos get a role by their names, and SKUs keep what was known about them', async t => {
  const root = testRoot();
  writeScript(root, { model_ms: 50 });
  const sidecar = startSidecar(t, root);
  const recognize = async (name: string) => {
    const dimensions = { width: 800, height: 800 };
    const image = { ref_key: 'p1', name, data: '', sha256: 'a1', mime: 'image/png', dimensions };
    const order: PhotoOrder = { mode: 'image', image, text: '', skus: [] };
    return (await sidecar.invoke('builder.product_intake_recognize', order)) as RecognizedPhoto;
  };
  // Several products can be recognized at the same time.
  const photos = await Promise.all(['正面.png', '风格1.png'].map(recognize));
  assert.deepEqual(
    photos.map(({ role_candidate }) => role_candidate),
    ['product_primary', 'style_reference'],
  );

  const sku = (ref_key: string, source_unit: string): IntakeSku => ({
    ...{ ref_key, id: null, source_template_row: '', source_origin: '', title_context: '' },
    ...{ source_specification: '白色', source_quantity: 2, source_unit },
  });
  const units = async (...skus: IntakeSku[]) => {
    const order: SkuTextOrder = { mode: 'text', text: '', skus, images: [] };
    return (await sidecar.invoke('builder.product_intake_recognize', order)) as RecognizedSkus;
  };
  const { sku_candidates, common_unit } = await units(sku('s1', '套'), sku('s2', ''));
  assert.equal(common_unit, '套');
  assert.deepEqual(sku_candidates?.[0], {
    ...{ ref_key: 's1', source_specification: '白色' },
    ...{ source_quantity: 2, source_unit: '套' },
  });
  assert.equal((await units(sku('s1', '套'), sku('s2', '个'))).common_unit, '件');
});
