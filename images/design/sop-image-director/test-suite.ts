/*
 * Builds the input that tests of the director start from: a product with confirmed facts, one SKU,
 * two photos and one selling point. The small builders for facts, SKUs and photos fill in what a
 * test doesn't care about, and they spread their changes last, so a test overrides just the fields
 * it names. Ids tie the parts together: the selling point refers to the fact `feature`, and the
 * second photo to the SKU `s1`.
 */
import type { ImageFact, PlanningSource } from '../../../contract/images/planned-image.ts';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { type DirectorInput, resolveCountContract } from './index.ts';

/** A product with something to say for most of its images. Tests change what they are about. */
export function product(changes: Partial<DirectorInput> = {}): DirectorInput & { facts: ImageFact[] } {
  const input = {
    facts: [
      fact('name', '商品名称', '纳米双面胶带'),
      fact('feature', '特点', '可随意裁剪，防水，撕下不留残胶'),
      fact('use', '用途', '挂相框、固定地毯'),
      fact('material', '材质', 'PU胶'),
      fact('size', '尺寸', '长3米，宽3厘米'),
      fact('steps', '使用步骤', '["擦净墙面","撕下背膜贴上墙","按压10秒"]'),
      fact('package', '包装清单', '胶带1卷、清洁布1片'),
    ],
    skus: [sku('s1', '3米')],
    sources: [photo('main', 'product_primary'), photo('p1', 'product_front', { sku_ids: ['s1'] })],
    selling_points: [{ id: 'point', text: '剪多长用多长', fact_ids: ['feature'] }],
    ...changes,
  } as DirectorInput & { facts: ImageFact[] };
  const source = { kind: 'confirmed_product_plan', id: 'job', current_sku: true } as const;
  // Computed from the SKUs after the changes are in, so a test with other SKUs gets a matching
  // contract. A `count_contract` among the changes wins, because the input is spread last.
  return { count_contract: resolveCountContract({ skus: input.skus, source }), ...input };
}

export function fact(id: string, field: string, value: unknown, changes: Partial<ImageFact> = {}): ImageFact {
  return { id, field, value, status: 'confirmed', ...changes };
}

export function sku(id: string, value1: string, changes: Partial<DraftSku> = {}): DraftSku {
  return { id, code: id, value1, value2: '', price: 1, stock: 1, image: '', ...changes };
}

export function photo(
  id: string,
  role: PlanningSource['role'],
  changes: Partial<PlanningSource> = {},
): PlanningSource {
  const dimensions = { width: 800, height: 800 };
  const file = { path: `/job/${id}.jpg`, name: `${id}.jpg`, sha256: id, dimensions };
  // `id` and `asset_id` are the same, so a test can refer to a photo by either.
  return { ...file, asset_id: id, id, role, confirmed: true, ...changes };
}
