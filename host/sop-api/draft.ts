import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { DRAFT_IMAGES, type Draft, withoutImages } from '../../contract/listings/drafts.ts';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import { currentDigest, type KnownDigests, writtenDigest } from '../../platform/digest.ts';
import { insideFolder } from '../../platform/files.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Service } from './service.ts';

export function readDraft({ invoke }: Service, { builder_id = '' }: ListingJob): Promise<Draft> {
  return invoke('builder.get', { id: builder_id });
}

/** Fails when the draft has changed since the caller read it. */
export function requireEditing(draft: Draft, revision: unknown): void {
  requireUncommitted(draft);
  if (draft.revision !== revision) throw refuse('记录版本或阶段已变化');
}

/** Fails when the draft was already committed. The seller can also do this on the draft's own page. */
export function requireUncommitted({ state }: Draft): void {
  if (state !== 'editing') throw refuse('填写记录已从其他页面提交，请先核对原记录；禁止重复提交');
}

/** Changes with every change of the draft. */
export function draftDigest({ revision, form, assets }: Draft): string {
  return writtenDigest({ revision, form, assets });
}

/**
 * Replaces the images of a draft with those of a folder, and returns the new draft for the save that follows. The
 * sidecar does this also when somebody has changed the draft meanwhile. The save would then overwrite these changes, so
 * this function fails.
 */
export async function importFolder(
  invoke: Service['invoke'],
  { id, form }: Draft,
  folder: string,
): Promise<Draft> {
  const filled = await invoke('builder.import_folder', { id, folder });
  if (!isDeepStrictEqual(withoutImages(filled.form), withoutImages(form)))
    throw refuse('记录版本或阶段已变化');
  return filled;
}

/** Fails when an image file of the draft isn't the one that the sidecar has stored. */
export async function verifyAssets(root: string, draft: Draft, known?: KnownDigests): Promise<void> {
  const folder = join(root, DRAFT_IMAGES, draft.id);
  const paths = draft.assets.map(({ file }) => assetPath(folder, file));
  const digests = await Promise.all(paths.map(path => currentDigest(path, known)));
  const changed = draft.assets.find(({ sha256 }, index) => sha256 !== digests[index]);
  if (changed) throw refuse(`商品图片“${changed.name}”被改动或删除了，请在商品填写页重新添加`);
}

function assetPath(folder: string, file: string): string {
  try {
    return insideFolder(folder, file);
  } catch {
    throw refuse('有商品图片找不到了，请在商品填写页重新添加');
  }
}
