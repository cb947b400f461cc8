import { homedir } from 'node:os';
import { join } from 'node:path';
import { isRecord } from '../../../contract/payload.ts';
import { DamagedFileError, readJson } from '../../../platform/files.ts';
import { privateFolder } from '../../../platform/private-folder.ts';
import { isKey } from '../../channels/key-file.ts';
import { ProviderError } from '../provider-error.ts';
import { JIMENG_CHANNEL } from './channels.ts';
import { isPositive } from './quota.ts';

/** What the operator supplies for the built-in channels. Each part may be missing or empty. */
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

/** Reads the operator's file, which lies outside the project and the package. There may be none. */
export async function readProvisioning(): Promise<Provisioning> {
  const file = process.env.VENDARA_PROVISIONING_FILE || join(await userFolder(), 'provisioning.json');
  const supplied = await readJson(file, { limit: LARGEST }).catch(error => {
    // This error goes no further: it quotes the file, and so perhaps a key.
    if (error instanceof DamagedFileError) return null;
    throw error;
  });
  if (supplied === undefined) return {};
  const fault = faultIn(supplied);
  if (!fault) return supplied as Provisioning;
  throw new ProviderError(
    `软件自带渠道的密钥文件有误（${fault}），请改好再试：${file}`,
    'BUILTIN_CHANNEL_UNAVAILABLE',
  );
}

async function userFolder(): Promise<string> {
  if (process.platform !== 'win32') return privateFolder();
  return join(process.env.LOCALAPPDATA || join(homedir(), 'AppData/Local'), 'Vendara');
}

function faultIn(supplied: unknown): string | undefined {
  if (!isRecord(supplied)) return '内容不完整';
  const { api_key, daily_limit = 1, text, jimeng } = supplied;
  if (!isPositive(daily_limit)) return 'daily_limit 需为正整数';
  const keys = [
    api_key,
    Object(text).api_key,
    ...JIMENG_CHANNEL.key_contract.map(name => Object(jimeng)[name]),
  ];
  return keys.every(key => !key || isKey(key)) ? undefined : '密钥含有空格、换行或中文';
}
