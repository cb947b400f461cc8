import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import {
  type Draft,
  type DraftAsset,
  type DraftForm,
  type DraftSku,
  formForCopy,
} from '../../contract/listings/drafts.ts';
import { requiredText } from '../../contract/payload.ts';
import { isMadeCode } from '../../contract/skus/codes.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { copyImages } from './image-copies.ts';
import { imageFolder } from './image-files.ts';
import { addDraft, findDraft, listedDrafts } from './records.ts';

/**
 * A new draft with the same content and with its own copies of the images. One whose file is missing can't be published, so
 * the copy doesn't use it: where the original can't be changed any more, the seller replaces it here.
 */
export function copyDraft(original: Draft, sidecar: Sidecar): Promise<Draft> {
  const { id, assets, source_goods_id, source_category, source_attributes } = original;
  const source = { source_goods_id, source_category, source_attributes };
  const { root, records } = sidecar;
  const copyId = records.nextId('b');
  const paths = assets.map(({ file }) => join(imageFolder(root, id), file));
  return copyImages(paths, imageFolder(root, copyId), copies => {
    const copied = assets.map((asset, index): DraftAsset => {
      const file = copies[index]?.file;
      return file ? { ...asset, file } : { ...asset, category: 'unused' };
    });
    return records.change(() =>
      addDraft(records, copyId, { ...source, form: copyForm(original), assets: copied }),
    );
  });
}

/** The same for a product that already has its record. */
export async function copyTask(request: { record_id: string }, sidecar: Sidecar): Promise<{ id: string }> {
  const product = requiredText(request, 'record_id');
  const { records } = sidecar;
  const original = listedDrafts(records).find(({ product_id }) => product_id === product);
  if (!original) throw refuse('这个任务的填写记录已删除，不能复制，请新建商品', 'not_found');
  const { id } = await copyDraft(findDraft(records, original.id), sidecar);
  return { id };
}

/**
 * The copy has no publish date, no values of single stores, and no SKU codes that were made from the product's code.
 * Its SKUs have new ids, and everything that named an old id names the new one.
 */
function copyForm(original: Draft): Draft['form'] {
  const { store_overrides: _, skus = [], ...form } = formForCopy(original);
  const ids = new Map(skus.map(({ id }) => [id, randomUUID()]));
  const copied = skus.map((sku): DraftSku => (isMadeCode(original, sku.code) ? { ...sku, code: '' } : sku));
  const copy: DraftForm = JSON.parse(JSON.stringify({ ...form, skus: copied }), (key, value) =>
    key === 'id' || key === 'sku_id' ? (ids.get(value) ?? value) : value,
  );
  return { ...copy, publish_date: '', store_overrides: {} };
}
