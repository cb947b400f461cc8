import { join } from 'node:path';
import { readJson } from '../../../platform/files.ts';
import { privateFolder } from '../../../platform/private-folder.ts';

/** The keys that the operator supplies for the built-in channels. Each part may be missing. */
export interface Provisioning {
  api_key?: string;
  /** How many images the built-in channel makes a day. */
  daily_limit?: number;
  text?: { api_key?: string };
  jimeng?: {
    access_key_id?: string;
    secret_access_key?: string;
    storage_access_key_id?: string;
    storage_secret_access_key?: string;
  };
}

const LARGEST = 64 * 1024;

/** They lie outside the project and the package, in a file of the user. Without it, the built-in channels have no keys. */
export async function readProvisioning(): Promise<Provisioning> {
  const { VENDARA_PROVISIONING_FILE, LOCALAPPDATA } = process.env;
  const folder = process.platform === 'win32' ? join(String(LOCALAPPDATA), 'Vendara') : await privateFolder();
  const file = VENDARA_PROVISIONING_FILE || join(folder, 'provisioning.json');
  return ((await readJson(file, { limit: LARGEST })) ?? {}) as Provisioning;
}
