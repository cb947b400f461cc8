/*
 * Lets the seller choose a folder or image files, then passes the paths to the sidecar, which adds
 * them to the draft. Both commands answer null when the dialog is cancelled, and the draft stays
 * as it was.
 */
import type { PayloadOf } from '../contract/commands/index.ts';
import { PICTURE_EXTENSIONS } from '../contract/images/formats.ts';
import type { DraftWithImages, PickedImages } from '../contract/listings/drafts.ts';
import { requiredText } from '../contract/payload.ts';
import { REVISION_CONFLICT } from '../contract/recognized-messages.ts';
import { messageOf } from '../platform/failure.ts';
import type { Host } from './collaborators.ts';

export const IMAGES = [{ name: '图片', extensions: PICTURE_EXTENSIONS }];

export async function pickFolder(
  payload: PayloadOf<'builder.pick_folder'>,
  host: Host,
): Promise<DraftWithImages | null> {
  const id = requiredText(payload, 'id');
  const folder = await host.desktop.chooseFolder({ title: '选择商品素材文件夹' });
  return folder === null ? null : host.invoke('builder.import_folder', { id, folder, usable_only: true });
}

export async function pickImages(payload: PickedImages, host: Host): Promise<DraftWithImages | null> {
  const id = requiredText(payload, 'id');
  const { revision, category, replace_id, sku_id } = payload;
  const paths = await chooseImages(host.desktop, payload);
  if (!paths) return null;
  // The parameter hides the payload's revision, so the same choice can be sent again with a newer
  // one.
  const add = (revision: number) =>
    host.invoke('builder.add_images', {
      id,
      revision,
      category,
      replace_id,
      sku_id,
      paths,
      usable_only: true,
    });
  // If the seller began at revision 4 and the draft is now at 5, add(4) is refused, the draft is
  // read again and add(5) follows. A second conflict goes to the caller.
  return add(revision).catch(async error => {
    if (!messageOf(error).includes(REVISION_CONFLICT)) throw error;
    // While the seller was choosing, another image has come, such as one that was ordered.
    return add((await host.invoke('builder.get', { id })).revision);
  });
}

async function chooseImages(
  desktop: Host['desktop'],
  { replace_id, sku_id, folder: wholeFolder }: PickedImages,
): Promise<string[] | null> {
  // Replacing an image or setting that of a SKU takes one file, even if the payload asks for a
  // folder.
  const single = Boolean(replace_id || sku_id);
  if (single || !wholeFolder) {
    return desktop.chooseFiles({ title: '选择商品图片', filters: IMAGES, multiple: !single });
  }
  const folder = await desktop.chooseFolder({ title: '选择图片文件夹' });
  // The folder travels as the only entry of the paths.
  return folder === null ? null : [folder];
}
