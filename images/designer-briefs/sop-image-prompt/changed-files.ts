import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { DRAFT_IMAGES } from '../../../contract/listings/drafts.ts';
import { currentDigest, type KnownDigests } from '../../../platform/digest.ts';
import { insideFolder } from '../../../platform/files.ts';
import { type Refusal, refuse } from '../../../platform/refusal.ts';
import type { ImagePromptMaterial, InstructedJob, MaterialSource } from './exported-files.ts';

/** The folders in which materials lie. */
export interface MaterialFolders {
  root: string;
  /** Of the files that the seller has added to a product. */
  jobFolder(id: string): string;
  /** Of those that they have added to a draft. */
  draftFolder(id: string): string;
}

/** A material and where it lies. */
export interface SourceFile extends ImagePromptMaterial {
  path: string;
}

/** Refuses what lies outside the folder where it belongs, and links on the way. */
export function locate(
  job: InstructedJob,
  materials: ImagePromptMaterial[],
  folders: MaterialFolders,
): SourceFile[] {
  return materials.map(material => {
    const { name, source } = material;
    const folder = folderOf(job, source, folders);
    try {
      return { ...material, path: insideFolder(folder, source.relative) };
    } catch {
      throw refuse(`素材“${name}”不在商品自己的文件夹里，不能使用。请重新添加这个文件`);
    }
  });
}

function folderOf(
  job: InstructedJob,
  { of }: MaterialSource,
  { root, jobFolder, draftFolder }: MaterialFolders,
): string {
  try {
    if (of === 'draft') return draftFolder(job.id);
    if (of === 'job') return jobFolder(job.id);
    return insideFolder(join(root, DRAFT_IMAGES), (!job.local && job.builder_id) || '');
  } catch {
    throw refuse('原商品素材目录无效');
  }
}

/** Fails when one of the files isn't the one that the seller has added. Known ones are read again only when they have changed. */
export async function requireUnchanged(files: SourceFile[], known: KnownDigests): Promise<void> {
  for (const file of files) {
    if ((await currentDigest(file.path, known)) !== file.sha256) throw changed(file);
  }
}

export function changed({ name, path, source }: SourceFile): Refusal {
  const reason = existsSync(path) ? `原素材已变化：${name}` : `找不到原素材：${name}`;
  // Nothing can be taken out of a draft.
  const otherwise = source.of === 'draft' ? '。已经没有它时，请新建草稿' : '';
  return refuse(`${reason}。请重新添加这个文件，再生成指令${otherwise}`);
}
