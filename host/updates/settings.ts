import { join } from 'node:path';
import { isRecord } from '../../contract/payload.ts';
import { readJson } from '../../platform/files.ts';
import type { UpdateSource } from '../../platform/update-client/index.ts';
import type { Paths } from '../paths.ts';

const LARGEST_FILE = 1024 * 1024;

/**
 * The address and the public key of the updates. Both may be empty. The installation's own settings come first. They
 * may be older than the program, so a missing value is read from the settings that came with it.
 */
export async function readUpdateSettings({
  root,
  resources,
}: Pick<Paths, 'root' | 'resources'>): Promise<UpdateSource> {
  const files = [root, resources].map(folder => join(folder, 'config', 'settings.json'));
  const settings = await Promise.all(files.map(file => readJson(file, { limit: LARGEST_FILE })));
  const find = (key: string) => {
    const texts = settings.filter(isRecord).map(record => record[key]);
    return String(texts.find(text => typeof text === 'string' && text !== '') ?? '');
  };
  return { feedUrl: find('update_feed_url'), publicKey: find('update_public_key') };
}
