/*
 * Writes a product straight into a project folder, as a database record and picture files, so that
 * a program opened there later finds it ready for listing. The id drawn from the database names
 * the picture folder too, which ties the draft to its files.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { localDay } from '../../contract/days.ts';
import { DRAFT_IMAGES, type Draft, type DraftForm, type DraftSku } from '../../contract/listings/drafts.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { openRecords } from '../../sidecar/database.ts';
import { saveDraft } from '../../sidecar/drafts/records.ts';

export interface ListedProduct {
  title: string;
  /**
   * The first store also becomes the draft's single `store_id`.
   */
  stores: string[];
  skus: Pick<DraftSku, 'code' | 'value1' | 'value2' | 'price' | 'stock'>[];
  attributes?: DraftForm['attributes'];
  description?: string;
  /** Its main images. */
  photos: { name: string; bytes: Buffer }[];
}

/**
 * Puts a product among the publish tasks of today, before the program is opened in this folder. Returns the id of the product's
 * record.
 */
export async function listProduct(root: string, product: ListedProduct): Promise<string> {
  const { title, stores, skus, photos, attributes = [], description = '' } = product;
  mkdirSync(join(root, 'runtime'), { recursive: true });
  const records = await openRecords(join(root, 'runtime/app.db'));
  const id = records.nextId('b');
  const record_id = `record-${id}`;
  const code = records.nextId('SP-');
  const folder = join(root, DRAFT_IMAGES, id);
  mkdirSync(folder, { recursive: true });
  const assets = photos.map(({ name, bytes }, index) => {
    // The number keeps photos with the same name apart: two called `a.png` become `1-a.png` and
    // `2-a.png`.
    const file = `${index + 1}-${name}`;
    writeFileSync(join(folder, file), bytes);
    return { id: `img-${index + 1}`, name, category: 'main' as const, file, sha256: bytesDigest(bytes) };
  });
  // The second specification is named only if some SKU has a `value2`. SKUs show the first photo,
  // or an empty image id without photos. `record_id` is stored under `steps.product`, so the
  // returned id leads back to this draft.
  const draft: Draft = {
    id,
    code,
    assets,
    revision: 1,
    state: 'ready',
    phase: 'ready',
    form: {
      title,
      description,
      attributes,
      store_id: stores[0],
      store_ids: stores,
      publish_date: localDay(new Date()),
      category1: '家居日用',
      category2: '收纳整理',
      category3: '收纳箱',
      spec1: '颜色',
      spec2: skus.some(({ value2 }) => value2) ? '规格' : '',
      skus: skus.map((sku, index) => ({ id: `sku-${index + 1}`, image: assets[0]?.id ?? '', ...sku })),
    },
    steps: { product: { id: record_id } },
    task_record: { 任务编号: `RW-${id.slice(1)}`, status: '待上架' },
  };
  saveDraft(records, draft);
  records.close();
  return record_id;
}
