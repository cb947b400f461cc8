/*
 * Lets the seller choose a picture, stores a copy below the project root and tells the sidecar
 * where it lies. The ids are checked before the dialog opens, and the picture before anything is
 * written, so a refusal leaves no file behind. Cancelling the dialog gives null, and otherwise the
 * sidecar's answer is passed on.
 */
import { randomUUID } from 'node:crypto';
import { rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Payload } from '../../contract/commands/index.ts';
import {
  IMAGE_FORMATS,
  type ImageFormat,
  imageFormat,
  PICTURE_EXTENSIONS,
} from '../../contract/images/formats.ts';
import { LARGEST_IMAGE, LARGEST_IMAGE_MB } from '../../contract/limits.ts';
import { leavesDoubt } from '../../contract/unclear-failures.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { readLimited, replaceFile } from '../../platform/files.ts';
import { readPhoto } from '../../platform/photo.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Host } from '../collaborators.ts';

/**
 * Ids become folder names. Without dots and slashes, an id such as '../..' can't lead out of the
 * folder.
 */
const FOLDER_NAME = /^[A-Za-z0-9_-]{1,80}$/;
const ACCEPTED: ImageFormat[] = [IMAGE_FORMATS.jpeg, IMAGE_FORMATS.png, IMAGE_FORMATS.webp];

/** Replaces a main image of a link with an image that the seller chooses. */
export async function replaceMainImage(
  payload: Payload,
  host: Pick<Host, 'root' | 'desktop' | 'invokeSidecar'>,
): Promise<unknown> {
  const plan_id = folderName(payload.plan_id);
  const link_id = folderName(payload.link_id);
  const slot_id = folderName(payload.slot_id);

  const chosen = await host.desktop.chooseFiles({
    title: '选择手动替换主图',
    filters: [{ name: '图片', extensions: PICTURE_EXTENSIONS }],
  });
  if (!chosen?.[0]) return null;

  // The size is asked first, so a file that is too large is refused before its content is read.
  const { size } = await stat(chosen[0]);
  if (size === 0 || size > LARGEST_IMAGE) throw refuse(`图片为空或超过${LARGEST_IMAGE_MB}MB`, 400);
  const image = await readLimited(chosen[0], LARGEST_IMAGE);
  const { mime, extensions } = acceptedFormat(image);
  // Called only for its failure: a picture cut off halfway still has the first bytes of its
  // format.
  await readPhoto(image);

  const folder = join(host.root, 'runtime/multi-link/manual', plan_id, link_id, slot_id);
  // A new name each time, so no earlier copy is overwritten. The extension follows the content,
  // not the name of the chosen file.
  const path = join(folder, `${randomUUID()}.${extensions[0]}`);
  // These are the checked bytes. The chosen file may have changed since.
  await replaceFile(path, image);
  try {
    return await host.invokeSidecar('tasks.multi_link', {
      action: payload.action,
      plan_id,
      link_id,
      slot_id,
      asset: { path, sha256: bytesDigest(image), mime },
    });
  } catch (error) {
    // When the answer was lost, the sidecar may already use the image.
    if (!leavesDoubt(String(error))) await rm(path, { force: true }).catch(() => {});
    throw error;
  }
}

function folderName(id: unknown): string {
  if (typeof id !== 'string' || !FOLDER_NAME.test(id))
    throw refuse('没有找到这张主图，请重新打开链接，再试一次', 400);
  return id;
}

function acceptedFormat(image: Buffer): ImageFormat {
  const format = imageFormat(image);
  // Compares objects, not values: it relies on imageFormat returning the very entries of
  // IMAGE_FORMATS.
  if (!format || !ACCEPTED.includes(format)) throw refuse('仅支持真实JPEG、PNG、WebP图片', 400);
  return format;
}
