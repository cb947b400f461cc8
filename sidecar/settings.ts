import { join } from 'node:path';
import { text } from '../contract/payload.ts';
import { SETUP_REQUIRED_PHRASE } from '../contract/recognized-messages.ts';
import type { Settings, SettingsChange } from '../contract/settings.ts';
import { BlockedFileError, readJson } from '../platform/files.ts';
import type { Kind, Records } from './database.ts';
import { refuse } from './refusal.ts';
import type { Answers, Sidecar } from './sidecar.ts';

export const settingsCommands = {
  'settings.get': readSettings,
  'settings.save': saveSettings,
} satisfies Answers;

/** This sidecar never signs in to Feishu. So it doesn't store the secret, only whether there is one. */
type Connection = Required<Settings>;

const CONNECTIONS: Kind<Connection> = { name: 'connections' };
const FEISHU = 'feishu';

const NONE: Connection = { feishu_app_id: '', feishu_base_url: '', feishu_name: '', has_secret: false };

const LARGEST_FILE = 1024 * 1024;

/**
 * Until the seller saves settings, the program uses the shipped connection. Without one, it begins with the sample stores,
 * which need none. After damage, the seller has to connect again: they could take the sample stores for their own.
 */
export async function prepareSettings({ root, records }: Sidecar): Promise<void> {
  if (records.read(CONNECTIONS, FEISHU)) return;
  const shipped = await shippedConnection(join(root, 'config/settings.json'));
  const first = shipped ?? (records.replacesDamaged ? NONE : undefined);
  if (first) records.write(CONNECTIONS, FEISHU, first);
}

/** Whether the seller has saved a connection, or the program was shipped with one. */
export function hasConnection(records: Records): boolean {
  return records.read(CONNECTIONS, FEISHU) !== undefined;
}

/** Refuses when the Feishu tables are not connected yet. Every command that reads them calls this first. */
export function requireConnection(records: Records): void {
  const saved = records.read(CONNECTIONS, FEISHU);
  if (!saved) return;
  const { feishu_app_id, feishu_base_url, has_secret } = saved;
  if (!feishu_app_id || !feishu_base_url || !has_secret)
    throw refuse(SETUP_REQUIRED_PHRASE, 'setup_required');
}

function readSettings(_: object, { records }: Sidecar): Settings {
  return connection(records);
}

function saveSettings(change: SettingsChange, { records }: Sidecar): void {
  const stored = connection(records);
  records.write(CONNECTIONS, FEISHU, {
    ...stored,
    feishu_app_id: text(change, 'feishu_app_id'),
    feishu_base_url: text(change, 'feishu_base_url'),
    has_secret: text(change, 'feishu_app_secret') !== '' || stored.has_secret,
  });
}

function connection(records: Records): Connection {
  return records.read(CONNECTIONS, FEISHU) ?? NONE;
}

async function shippedConnection(file: string): Promise<Connection | undefined> {
  try {
    const shipped = (await readJson(file, { limit: LARGEST_FILE })) as Partial<SettingsChange & Settings>;
    if (shipped?.feishu_app_id === undefined) return undefined;
    const { feishu_app_id = '', feishu_base_url = '', feishu_name = '', feishu_app_secret } = shipped;
    return { feishu_app_id, feishu_base_url, feishu_name, has_secret: Boolean(feishu_app_secret) };
  } catch (error) {
    // The next start of this sidecar tries it again. Empty settings would stay for ever.
    if (error instanceof BlockedFileError) throw error;
    console.error(`${file} stays as it is and is not used; the settings begin empty.`, error);
    return NONE;
  }
}
