import type { PayloadOf } from '../contract/commands/index.ts';
import { PICTURE_EXTENSIONS } from '../contract/images/formats.ts';
import type { DraftWithImages, PickedImages } from '../contract/listings/drafts.ts';
import type { BuilderLinkPreview } from '../contract/listings/link-preview.ts';
import { requiredText } from '../contract/payload.ts';
import { REVISION_CONFLICT } from '../contract/phrases.ts';
import { messageOf } from '../platform/failure.ts';
import { refuse } from '../platform/refusal.ts';
import { waitAtMost } from '../platform/wait.ts';
import type { Host, HostAnswers } from './collaborators.ts';

/** For these commands on drafts, the host opens a dialog or reads a web page. Then the sidecar does the rest. */
export const draftsCommands = {
  'builder.pick_folder': pickFolder,
  'builder.pick_images': pickImages,
  'builder.link_read': readLink,
  'builder.link_logout': (_, { productReader }) => productReader.logout(),
} satisfies Partial<HostAnswers>;

/** The page allows many minutes, which only the reading may take. */
const PREVIEW_LIMIT_MS = 60_000;

const IMAGES = [{ name: '图片', extensions: PICTURE_EXTENSIONS }];

async function pickFolder(
  payload: PayloadOf<'builder.pick_folder'>,
  host: Host,
): Promise<DraftWithImages | null> {
  const id = requiredText(payload, 'id');
  const folder = await host.desktop.chooseFolder({ title: '选择商品素材文件夹' });
  return folder === null ? null : host.invoke('builder.import_folder', { id, folder, usable_only: true });
}

async function pickImages(payload: PickedImages, host: Host): Promise<DraftWithImages | null> {
  const id = requiredText(payload, 'id');
  const { revision, category, replace_id, sku_id } = payload;
  const paths = await chooseImages(host.desktop, payload);
  if (!paths) return null;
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
  const single = Boolean(replace_id || sku_id);
  if (single || !wholeFolder) {
    return desktop.chooseFiles({ title: '选择商品图片', filters: IMAGES, multiple: !single });
  }
  const folder = await desktop.chooseFolder({ title: '选择图片文件夹' });
  return folder === null ? null : [folder];
}

async function readLink(
  payload: PayloadOf<'builder.link_read'>,
  { productReader, invoke }: Host,
): Promise<BuilderLinkPreview> {
  const id = requiredText(payload, 'id');
  const goods = await productReader.read(String(payload.url ?? ''));
  const answer = invoke('builder.link_preview', { id, revision: payload.revision, goods });
  const preview = await waitAtMost(PREVIEW_LIMIT_MS, answer);
  if (!preview) throw refuse('软件没有回应，请再读取一次');
  return preview;
}
