/*
 * Finds the template, asks the seller for a place and writes the copy there. The format and the
 * template are checked before the dialog opens, so nobody chooses a place for a file that can't be
 * delivered.
 */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Payload } from '../../contract/commands/index.ts';
import { UNPACK_AGAIN } from '../../contract/recognized-messages.ts';
import { isDiskFull } from '../../platform/failure.ts';
import { replaceFile } from '../../platform/files.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Host } from '../collaborators.ts';

const TEMPLATE = '商品资料模板.xlsx';

/** Saves a copy of the table in which a seller enters the data of products. */
export async function downloadTemplate(
  { root, resources, desktop }: Pick<Host, 'root' | 'resources' | 'desktop'>,
  { format }: Payload,
): Promise<{ ok: true; path: string } | { cancelled: true }> {
  if (format !== 'xlsx') throw refuse('商品资料模板仅支持Excel（.xlsx）', 400);
  // The order matters: the copy in `resources` is preferred, and the one under `root` is used only
  // when the first is missing.
  const places = [join(resources, 'templates', TEMPLATE), join(root, 'templates', TEMPLATE)];
  const template = places.find(place => existsSync(place));
  if (!template) throw refuse(`找不到商品资料模板。${UNPACK_AGAIN}`, 404);

  const path = await desktop.chooseSaveTarget({
    title: '保存商品资料模板',
    suggestedName: TEMPLATE,
    filters: [{ name: 'Excel工作簿', extensions: [format] }],
  });
  if (!path) return { cancelled: true };
  try {
    await replaceFile(path, await readFile(template));
  } catch (error) {
    // A full disk keeps its own error, since closing Excel, as the message below advises, wouldn't
    // help there.
    if (isDiskFull(error)) throw error;
    throw refuse('模板没有保存。同名文件可能正在Excel里打开，请关闭它，再试一次');
  }
  return { ok: true, path };
}
