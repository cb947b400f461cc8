import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { Draft, DraftForm } from '../../contract/drafts.ts';
import type { Sidecar } from '../sidecar.ts';
import { copyImages, imageFolder } from './image-files.ts';
import { addDraft } from './records.ts';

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

/** The day and the stores' own values are decided anew. Whatever names a SKU names its copy. */
function copyForm({ store_overrides: _, ...form }: DraftForm): DraftForm {
  const ids = new Map((form.skus ?? []).map(({ id }) => [id, randomUUID()]));
  const copy = JSON.parse(JSON.stringify(form), (key, value) =>
    key === 'id' || key === 'sku_id' ? (ids.get(value) ?? value) : value,
  );
  return { ...copy, publish_date: '', store_overrides: {} };
}
