import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { Draft, DraftForm } from '../../contract/drafts.ts';
import { requiredText } from '../../contract/payload.ts';
import { Refusal } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { copyImages } from './image-copies.ts';
import { imageFolder } from './image-files.ts';
import { addDraft, readDrafts } from './records.ts';

/** A new draft with the content of another, and with images of its own. */
export function copyDraft({ id, form, assets }: Draft, sidecar: Sidecar): Promise<Draft> {
  const { root, records } = sidecar;
  const copyId = records.nextId('b');
  const paths = assets.map(({ file }) => join(imageFolder(root, id), file));
  return copyImages(paths, imageFolder(root, copyId), copies => {
    const copied = assets.map((asset, index) => ({ ...asset, file: copies[index]?.file ?? '' }));
    return records.change(() => addDraft(records, copyId, { form: copyForm(form), assets: copied }));
  });
}

/** The same for a product that was published already, named by its record. */
export async function copyTask(request: { record_id: string }, sidecar: Sidecar): Promise<{ id: string }> {
  const product = requiredText(request, 'record_id');
  const draft = readDrafts(sidecar.records).find(({ steps }) => steps?.product?.id === product);
  if (!draft) throw new Refusal('该任务的填写记录已删除，不能复制，请新建商品', 'not_found');
  const { id } = await copyDraft(draft, sidecar);
  return { id };
}

/** The day and the stores' own values are decided anew. Whatever names a SKU names its copy. */
function copyForm({ store_overrides: _, ...form }: DraftForm): DraftForm {
  const ids = new Map((form.skus ?? []).map(({ id }) => [id, randomUUID()]));
  const copy = JSON.parse(JSON.stringify(form), (key, value) =>
    key === 'id' || key === 'sku_id' ? (ids.get(value) ?? value) : value,
  );
  return { ...copy, publish_date: '', store_overrides: {} };
}
