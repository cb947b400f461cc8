/*
 * Finds a draft's image folder below the root, reads stored images from disk, and turns image
 * bytes into data URLs.
 */
import { basename, join } from 'node:path';
import { imageFormat } from '../../contract/images/formats.ts';
import { DRAFT_IMAGES } from '../../contract/listings/drafts.ts';
import { readIfPresent } from '../../platform/files.ts';
import { refuse } from '../refusal.ts';

export function imageFolder(root: string, draftId: string): string {
  return join(root, DRAFT_IMAGES, draftId);
}

/**
 * A missing file becomes a refusal that shows the given name, or else the file's own name.
 */
export async function readStoredImage(path: string, name = basename(path)): Promise<Buffer> {
  const image = await readIfPresent(path);
  if (!image) throw refuse(`图片“${name}”的文件已不在本机，请替换或停用它`, 'not_found');
  return image;
}

export function dataUrl(bytes: Buffer): string {
  return `data:${imageFormat(bytes)?.mime};base64,${bytes.toString('base64')}`;
}
