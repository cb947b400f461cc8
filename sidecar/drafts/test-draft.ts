/*
 * Gives tests of drafts their material: small pictures, a filled-in form and a running sidecar
 * with an imported folder. The parts depend on each other: the SKUs of `FORM` show img0002, which
 * exists in a draft only after `withDraft` has imported its two files. `withDraft` doesn't send
 * `FORM`; a test that needs it has to save it.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import type { Draft, DraftForm, DraftSku } from '../../contract/listings/drafts.ts';
import { startSidecar, testRoot, writeScript } from '../test-process.ts';

export const TODAY = '2026-03-02';
export const STORES = ['recstore01', 'recstore02'];

const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
);

/** The same small picture each time. The added content makes each file different. */
export function png(content: string): Buffer {
  return Buffer.concat([PIXEL, Buffer.from(content)]);
}

export function writeFiles(folder: string, files: Record<string, Buffer>): string {
  for (const [name, bytes] of Object.entries(files)) {
    // Names may contain folders, such as "主图/1.png", so the parent folder is made for each file.
    // `recursive` also keeps an existing folder from being an error.
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), bytes);
  }
  return folder;
}

/**
 * The contents come in the order of the draft's assets, so they can be compared with `png` by
 * position.
 */
export function imagesOf(root: string, { id, assets }: Draft): Buffer[] {
  return assets.map(({ file }) => readFileSync(join(root, 'runtime/task-builder', id, file)));
}

export function sku(id: string, more: Partial<DraftSku> = {}): DraftSku {
  return { id, code: id, value1: id, value2: '', price: 19.9, stock: 50, image: 'img0002', ...more };
}

export const FORM: DraftForm = {
  title: '免打孔厨房置物架',
  store_ids: STORES,
  publish_date: TODAY,
  category1: '家居日用',
  category2: '收纳整理',
  category3: '收纳箱',
  spec1: '颜色分类',
  attributes: [{ name: '材质', value: '金属' }],
  skus: [sku('红'), sku('蓝')],
};

/** A draft with two images: the main image img0001 and the SKU image img0002. */
export async function withDraft(t: TestContext) {
  const root = testRoot();
  // The script's `now` lies on `TODAY`, which is also the publish date of `FORM`.
  writeScript(root, { now: `${TODAY}T12:00:00Z` });
  const materials = writeFiles(join(root, '素材'), { '主图/1.png': png('main'), 'SKU/1.png': png('sku') });
  const sidecar = startSidecar(t, root);
  const { id } = await sidecar.invoke('builder.create', {});
  const draft = await sidecar.invoke('builder.import_folder', { id, folder: materials });
  return { root, sidecar, id, draft };
}
