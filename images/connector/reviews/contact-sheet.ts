import { join } from 'node:path';
import { readUnchanged } from '../../../platform/digest.ts';
import { insideFolder, replaceFile } from '../../../platform/files.ts';
import { drawSheet } from '../../../platform/images.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { MadeSlot } from '../plan-fields.ts';

/** In pixels. */
const WIDTH = 960;
const COLUMNS = 4;
const CELL = 220;

/** All images of a plan on one sheet, four in a row. It is only for the check, and never delivered. */
export async function renderContactSheet(
  plan_id: string,
  slots: MadeSlot[],
  output_directory: string,
): Promise<{ path: string; data_url: string; slot_ids: string[] }> {
  const pictures: Buffer[] = [];
  for (const { asset } of slots) {
    const bytes = await readUnchanged(join(output_directory, asset.path), asset.sha256);
    if (!bytes) throw refuse('要检查的图片已被改动或删除');
    pictures.push(bytes);
  }
  const sheet = await drawSheet(pictures, { width: WIDTH, columns: COLUMNS, cell: CELL });
  const path = `qa-only/contact-sheet-${plan_id}.png`;
  await replaceFile(insideFolder(output_directory, path), sheet);
  const data_url = `data:image/png;base64,${sheet.toString('base64')}`;
  return { path, data_url, slot_ids: slots.map(({ id }) => id) };
}
