import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { ImageProfile } from '../../contract/image-profiles.ts';
import { DamagedFileError, readJson } from '../../platform/files.ts';

const CHANNELS = 'runtime/image-connector';
/** The id of a channel names the file of its key. */
const ID = /^[\w-]{1,100}$/;

/** The image channels that the seller has set up. */
export async function readProfiles(root: string): Promise<ImageProfile[]> {
  const profiles = (await readJson(join(root, CHANNELS, 'profiles.json'), { limit: Infinity })) ?? [];
  if (!Array.isArray(profiles)) throw new DamagedFileError('图片通道的设置文件已损坏，无法读取');
  return profiles;
}

/** The channel with its key. Undefined when one of them is missing. */
export async function findUsableProfile(root: string, id: unknown): Promise<ImageProfile | undefined> {
  const profile = (await readProfiles(root)).find(known => known.id === id);
  return profile && hasKey(root, profile) ? profile : undefined;
}

/** Whether the key of a channel is there. */
export function hasKey(root: string, { id }: Pick<ImageProfile, 'id'>): boolean {
  return ID.test(id) && existsSync(join(root, CHANNELS, 'keys', `${id}.dpapi`));
}
