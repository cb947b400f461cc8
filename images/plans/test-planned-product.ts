/*
 * Makes a complete product for tests without reading any photo files. The parts fit together by
 * their ids: the attachments `small` and `large` name the SKUs `s1` and `s2` of the form, and the
 * selling point names the fact `feature`. A test that changes one side has to keep the other in
 * step.
 */
import type { DraftSku } from '../../contract/listings/drafts.ts';
import type { Attachment } from '../../contract/products/attachments.ts';
import type { PreparationRecord, ProductFact } from '../../contract/products/preparation.ts';
import { textDigest } from '../../platform/digest.ts';
import { freezeSources } from '../design/photos/sop-source-images.ts';
import type { PlannedProduct } from './planned-product.ts';

/** A folding box in two sizes, with a photo of the product, one of each SKU and one that shows a style. */
export function testPlannedProduct(changes: PreparationRecord = {}): PlannedProduct {
  // `changes` is spread last and replaces whole fields: passing `facts` with one fact leaves that
  // one, not five. Nested values aren't merged.
  const preparation: PreparationRecord = {
    revision: 3,
    name: '折叠收纳箱',
    direction: '大容量，可折叠',
    facts: [
      fact('name', '商品名称', '折叠收纳箱'),
      fact('material', '材质', 'PP塑料'),
      fact('use', '用途', '衣物收纳，玩具收纳'),
      fact('feature', '特点', '可折叠，带盖'),
    ],
    attachments: [
      testAttachment('front', 'product_primary'),
      testAttachment('small', 'product_primary', ['s1']),
      testAttachment('large', 'product_primary', ['s2']),
      testAttachment('style', 'style_reference'),
    ],
    copy_skills: {
      selling_points: {
        adopted: {
          id: 'p',
          skill: 'selling_points',
          source: 'manual',
          status: 'adopted',
          created_at: '',
          value: [{ id: 'point', text: '可折叠', fact_ids: ['feature'] }],
        },
        candidate: null,
      },
    },
    ...changes,
  };
  // The photos are frozen from the merged preparation, so attachments given in `changes` reach
  // `sources` as well. The form is fixed and keeps its title and both SKUs whatever the changes
  // say.
  return {
    id: 'a'.repeat(64),
    preparation,
    form: { title: '折叠收纳箱家用衣物整理箱', skus: [testSku('s1', '小号'), testSku('s2', '大号')] },
    builder_revision: 1,
    item_code: 'SP-1',
    sources: freezeSources(preparation.attachments ?? [], ({ name }) => `/photos/${name}`),
  };
}

/**
 * The digest is made from the id, not from a picture, so it is the same in each run and differs
 * between ids. `sku_ids` is absent rather than undefined when it isn't given, while an empty list
 * is kept.
 */
export function testAttachment(id: string, role: string, sku_ids?: string[]): Attachment {
  const dimensions = { width: 1200, height: 1200 };
  const name = `${id}.png`;
  const file = { name, relative: `inputs/${name}`, sha256: textDigest(id), dimensions };
  return { id, ...file, role, ...(sku_ids && { sku_ids }) };
}

/**
 * SKUs made here differ in id and size only. The size goes into the specification as well: `小号`
 * gives `白色小号`.
 */
export function testSku(id: string, size: string): DraftSku {
  return {
    id,
    code: '',
    value1: '白色',
    value2: size,
    price: 39.9,
    stock: 10,
    image: '',
    source_specification: `白色${size}`,
    source_quantity: 1,
    source_unit: '个',
  };
}

/**
 * These facts are confirmed from the start. A test that needs an unconfirmed one has to pass its
 * own `facts`.
 */
function fact(id: string, field: string, value: string): ProductFact {
  return { id, field, value, source: '供应商说明', status: 'confirmed' };
}
