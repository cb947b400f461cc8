import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { DRAFT_IMAGES, type Draft, type DraftForm } from '../../contract/drafts.ts';
import type { ListingJob } from '../../contract/jobs.ts';
import { writtenDigest } from '../../platform/digest.ts';
import { insideFolder } from '../../platform/files.ts';
import { refuse } from '../../platform/refusal.ts';
import { digestImages, type KnownDigests } from './materials.ts';
import type { Service } from './service.ts';

export function readDraft({ invoke }: Service, { builder_id = '' }: ListingJob): Promise<Draft> {
  return invoke('builder.get', { id: builder_id });
}

/** Nobody has changed the draft since the caller read it. */
export function requireEditing(draft: Draft, revision: unknown): void {
  requireUncommitted(draft);
  if (draft.revision !== revision) throw refuse('记录版本或阶段已变化');
}

/** A draft has a page of its own, from which it may be published, too. */
export function requireUncommitted({ state }: Draft): void {
  if (state !== 'editing') throw refuse('填写记录已从其他页面提交，请先核对原记录；禁止重复提交');
}

/** Names a draft exactly as it is. */
export function draftDigest({ revision, form, assets }: Draft): string {
  return writtenDigest({ revision, form, assets });
}

/**
 * Has a folder's images take the place of a draft's. Answers with the draft as it is then, for the save that follows.
 * The sidecar takes the images whatever the draft has become, and that save would write over somebody's changes.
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

/** New images may take those along that the form has chosen. */
function withoutImages(form: DraftForm): unknown {
  return JSON.parse(JSON.stringify(form, (key, value) => (key === 'image' ? undefined : value)));
}

/** The images of a draft must be those that the sidecar recorded. */
export async function verifyAssets(root: string, draft: Draft, known?: KnownDigests): Promise<void> {
  const folder = join(root, DRAFT_IMAGES, draft.id);
  const paths = draft.assets.map(({ file }) => assetPath(folder, file));
  const digests = await digestImages(paths, known);
  const changed = draft.assets.find(({ sha256 }, index) => sha256 !== digests[index]);
  if (changed) throw refuse(`填写记录的图片已变化：${changed.name}`);
}

function assetPath(folder: string, file: string): string {
  try {
    return insideFolder(folder, file);
  } catch {
    throw refuse('填写记录的图片不在本机素材目录中');
  }
}
