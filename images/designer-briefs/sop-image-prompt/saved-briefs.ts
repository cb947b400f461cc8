import { basename, join } from 'node:path';
import {
  type BriefMode,
  FILLED_IN,
  type ImagePromptSettings,
  type SavedBriefs,
  sharedKeys,
} from '../../../contract/images/image-prompt-form.ts';
import { isRecord } from '../../../contract/payload.ts';
import { DamagedFileError, keepDamagedFile, readJson, replaceFile } from '../../../platform/files.ts';

/** The briefs of one product, on disk. */
interface BriefsFile extends Pick<SavedBriefs, 'modes' | 'shared'> {
  /** The one that was saved last. */
  mode: BriefMode;
  settings: Partial<ImagePromptSettings>;
  layout_version: 1;
}

/** Four briefs with all their texts are smaller. */
const LARGEST_FILE = 128 * 1024 * 1024;

/** A damaged file is kept beside a new one. */
export async function readBriefs(folder: string): Promise<SavedBriefs> {
  const path = fileIn(folder);
  try {
    const stored = await readJson(path, { limit: LARGEST_FILE });
    if (stored === undefined) return { draft: null, modes: {}, shared: {} };
    if (isBriefs(stored)) {
      const { mode, settings, modes, shared } = stored;
      return { draft: { mode, settings }, modes, shared };
    }
  } catch (error) {
    if (!(error instanceof DamagedFileError)) throw error;
  }
  const kept = basename(await keepDamagedFile(path));
  const notice = `之前填写的制作设置已损坏，请重新填写。损坏的文件已保留：${kept}`;
  return { draft: null, modes: {}, shared: {}, notice };
}

/**
 * What the seller says of the product is the same in all of its briefs. What was only filled in isn't stored: a copy would stay
 * as it is when the product is corrected.
 */
export async function saveBrief(
  folder: string,
  settings: ImagePromptSettings,
  filled_in: unknown = [],
): Promise<void> {
  const { modes, shared } = await readBriefs(folder);
  const { entry_mode: mode } = settings;
  const left = FILLED_IN.filter(key => Array.isArray(filled_in) && filled_in.includes(key));
  const leftInAll = sharedKeys.filter(key => left.some(other => other === key));
  const others = Object.entries(modes).map(([mode, saved]) => [mode, without(saved, leftInAll)]);
  const brief = without(settings, left);
  const record: BriefsFile = {
    mode,
    settings: brief,
    modes: { ...Object.fromEntries(others), [mode]: brief },
    shared: { ...without(shared, leftInAll), ...chosenFrom(brief, sharedKeys) },
    layout_version: 1,
  };
  await replaceFile(fileIn(folder), JSON.stringify(record));
}

function fileIn(folder: string): string {
  return join(folder, 'draft.json');
}

function isBriefs(stored: unknown): stored is BriefsFile {
  return isRecord(stored) && [stored.settings, stored.modes, stored.shared].every(isRecord);
}

function without<Content extends object>(content: Content, keys: readonly string[]): Partial<Content> {
  return Object.fromEntries(
    Object.entries(content).filter(([key]) => !keys.includes(key)),
  ) as Partial<Content>;
}

function chosenFrom<Key extends keyof ImagePromptSettings>(
  settings: Partial<ImagePromptSettings>,
  keys: readonly Key[],
): Partial<Pick<ImagePromptSettings, Key>> {
  const chosen = keys.filter(key => settings[key] !== undefined).map(key => [key, settings[key]]);
  return Object.fromEntries(chosen);
}
