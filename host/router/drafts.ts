/*
 * Answers commands of the page that need something from outside it first: a path from a dialog,
 * goods from a product link, or the workbench's consent. Each function checks the `id` before it
 * opens or asks for anything, and then passes what it got to `invoke` as another command. A
 * cancelled dialog ends with null, and nothing is invoked.
 */
import type { Payload } from '../../contract/commands/index.ts';
import type { PickedImages } from '../../contract/drafts.ts';
import { IMAGE_EXTENSIONS } from '../../contract/image-formats.ts';
import { requiredText } from '../../contract/payload.ts';
import type { Collaborators } from '../collaborators.ts';
import type { Router } from './index.ts';
import { startedWorkbench } from './workbench.ts';

const IMAGES = [{ name: '图片', extensions: IMAGE_EXTENSIONS }];

/** The commands that these answers end in are the host's own: the page may not send them itself. */
type Host = Pick<Collaborators, 'desktop' | 'productReader' | 'workbench'> & Pick<Router, 'invoke'>;

export async function pickFolder({ desktop, invoke }: Host, payload: Payload): Promise<unknown> {
  const id = requiredText(payload, 'id');
  const folder = await desktop.chooseFolder({ title: '选择商品素材文件夹' });
  return folder && invoke('builder.import_folder', { id, folder });
}

export async function pickImages(host: Host, payload: Payload): Promise<unknown> {
  const id = requiredText(payload, 'id');
  // The fields are taken by name, so `paths` in the payload has no effect. The cast checks none of
  // them.
  const { revision, category, replace_id, sku_id } = payload as unknown as PickedImages;
  const paths = await chooseImages(host.desktop, payload);
  return paths && host.invoke('builder.add_images', { id, revision, category, replace_id, sku_id, paths });
}

/**
 * Replacing an image or setting that of a SKU takes exactly one file, so `{ sku_id: 's', folder:
 * true }` still opens the file dialog. A chosen folder becomes a list with one path.
 */
async function chooseImages(desktop: Host['desktop'], payload: Payload): Promise<string[] | null> {
  const single = Boolean(payload.replace_id || payload.sku_id);
  if (single || !payload.folder) {
    return desktop.chooseFiles({ title: '选择商品图片', filters: IMAGES, multiple: !single });
  }
  const folder = await desktop.chooseFolder({ title: '选择图片文件夹' });
  return folder === null ? null : [folder];
}

export async function readLink({ productReader, invoke }: Host, payload: Payload): Promise<unknown> {
  const id = requiredText(payload, 'id');
  const goods = await productReader.read(String(payload.url ?? ''));
  return invoke('builder.link_preview', { id, revision: payload.revision, goods });
}

/** Has the workbench agree before the page's wish to publish a draft goes on. */
export async function publish(
  host: Host,
  type: 'builder.commit' | 'builder.authorize',
  payload: Payload,
): Promise<unknown> {
  const id = requiredText(payload, 'id');
  const workbench = await startedWorkbench(host);
  // If the workbench refuses, this rejects and the command below is never sent.
  await workbench.dispatch('sop.builder_publish_check', { builder_id: id });
  return host.invoke(type, { ...payload, id });
}
