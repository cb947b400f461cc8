import { randomUUID } from 'node:crypto';
import { rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Payload } from '../../contract/commands/index.ts';
import { leavesDoubt } from '../../contract/phrases.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { readLimited, replaceFile } from '../../platform/files.ts';
import type { Host } from '../collaborators.ts';

const LARGEST = 20 * 1024 * 1024;
const FOLDER_NAME = /^[A-Za-z0-9_-]{1,80}$/;
const PNG = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
const JPEG = Buffer.from([0xff, 0xd8, 0xff]);

/** Puts a picture of the user's own in the place of a link's main image. */
export async function replaceMainImage(
  payload: Payload,
  host: Pick<Host, 'root' | 'desktop' | 'invokeSidecar'>,
): Promise<unknown> {
  const plan_id = folderName(payload.plan_id);
  const link_id = folderName(payload.link_id);
  const slot_id = folderName(payload.slot_id);

  const chosen = await host.desktop.chooseFiles({
    title: '选择手动替换主图',
    filters: [{ name: '图片', extensions: ['jpg', 'jpeg', 'png', 'webp'] }],
  });
  if (!chosen?.[0]) return null;

  const { size } = await stat(chosen[0]);
  if (size === 0 || size > LARGEST) throw new Error('图片为空或超过20MB');
  const image = await readLimited(chosen[0], LARGEST);
  const { mime, extension } = imageType(image);

  const folder = join(host.root, 'runtime/multi-link/manual', plan_id, link_id, slot_id);
  const path = join(folder, randomUUID() + extension);
  // The bytes that were checked: the chosen file may have changed since.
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
    // The sidecar may have taken the image before its answer was lost.
    if (!leavesDoubt(String(error))) await rm(path, { force: true }).catch(() => {});
    throw error;
  }
}

function folderName(id: unknown): string {
  if (typeof id !== 'string' || !FOLDER_NAME.test(id)) throw new Error('主图位置有误，请刷新后重试');
  return id;
}

function imageType(image: Buffer): { mime: string; extension: string } {
  if (image.length >= 12) {
    if (image.subarray(0, 8).equals(PNG)) return { mime: 'image/png', extension: '.png' };
    if (image.subarray(0, 3).equals(JPEG)) return { mime: 'image/jpeg', extension: '.jpg' };
    if (image.toString('latin1', 0, 4) === 'RIFF' && image.toString('latin1', 8, 12) === 'WEBP') {
      return { mime: 'image/webp', extension: '.webp' };
    }
  }
  throw new Error('仅支持真实JPEG、PNG、WebP图片');
}
