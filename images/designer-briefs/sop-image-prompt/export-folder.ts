import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { BriefMode } from '../../../contract/images/image-prompt-form.ts';
import { textDigest } from '../../../platform/digest.ts';
import { removeIfPresent, removeUnfinished, replaceFile, whenFree } from '../../../platform/files.ts';
import { changed, type SourceFile } from './changed-files.ts';
import { copyUnchanged } from './copied-file.ts';
import type { InstructedJob } from './exported-files.ts';
import { hashes } from './general-rules.ts';

/** An instruction as the seller has seen it. */
export interface Instruction {
  mode: BriefMode;
  prompt: string;
  /** Its text files, by their names. */
  files: Map<string, string>;
}

/** Only a folder that has it is complete. */
export const MANIFEST = '校验清单.json';

/**
 * Writes a folder with the instruction and everything that belongs to it, and returns the names of its files. When it fails,
 * nothing of a new folder stays.
 */
export async function exportFolder(
  folder: string,
  { id: job_id, builder_id }: Pick<InstructedJob, 'id'> & { builder_id?: string },
  { mode, prompt, files }: Instruction,
  materials: SourceFile[],
): Promise<string[]> {
  const created = await whenFree(folder, () => mkdir(folder, { recursive: true }));
  try {
    const manifest = join(folder, MANIFEST);
    await removeIfPresent(manifest);
    await removeUnfinished(manifest);
    for (const material of materials) {
      const { path, file, sha256 } = material;
      if (!(await copyUnchanged(path, join(folder, file), sha256))) throw changed(material);
    }
    // Photos take longest. When the program ends meanwhile, nobody takes them alone for an instruction.
    for (const [name, text] of files) {
      const path = join(folder, name);
      await whenFree(path, () => writeFile(path, text));
    }
    const listed = [
      ...[...files].map(([name, text]) => ({ name, sha256: textDigest(text) })),
      ...materials.map(({ file, sha256 }) => ({ name: file, sha256 })),
    ];
    const record = {
      job_id,
      builder_id,
      template_sha256: mode === 'detail' ? hashes.detail : hashes.main,
      characters: [...prompt].length,
      files: listed,
    };
    await replaceFile(manifest, JSON.stringify(record, null, 2));
    return listed.map(({ name }) => name);
  } catch (error) {
    if (created) await rm(folder, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
}
