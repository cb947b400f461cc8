import { join } from 'node:path';
import type { ImageProfile } from '../../../contract/images/channels.ts';
import { replaceFile } from '../../../platform/files.ts';
import type { ImageChannels, ImagePlace } from '../../channels/index.ts';
import { type KeyFile, keyFile } from '../../channels/key-file.ts';
import { ProviderError } from '../provider-error.ts';
import { IMAGE_CHANNEL, JIMENG_CHANNEL, TEXT_CHANNEL } from './channels.ts';
import { keyIn } from './keys.ts';
import { type Provisioning, readProvisioning } from './provisioning.ts';
import { DEFAULT_DAILY_LIMIT, type Reservation, reserveImages } from './quota.ts';

export interface BuiltinOptions extends ImagePlace {
  channels: ImageChannels;
  /** Read again with each use, because the operator may change it. */
  provisioning?: () => Promise<Provisioning>;
}

/** The channels that come with the program. */
export interface BuiltinRuntime {
  /**
   * Brings the built-in image channel and its key up to date. Without a key, it is listed all the same. `problem` says what
   * is wrong with the operator's file: it doesn't concern the seller's own channels.
   */
  ensure(): Promise<{ profile: ImageProfile; created: boolean; problem?: Error }>;
  ensureText(): Promise<void>;
  ensureJimeng(): Promise<void>;
  /** Reserves images of the day's quota. Fails when it is used up. Nothing gives them back. */
  reserve(count?: number): Promise<Reservation>;
  /** The key text of a built-in channel. Fails for a seller's own channel. */
  credential(channel: Pick<ImageProfile, 'id' | 'base_url'>): Promise<string>;
}

export function createRuntime(options: BuiltinOptions): BuiltinRuntime {
  const { state, channels, provisioning = readProvisioning } = options;
  const { id } = IMAGE_CHANNEL;
  const imageKey = {
    read: () => channels.readKey(id),
    store: (key: string) => channels.storeKey(id, key),
    remove: () => channels.removeKey(id),
  };

  async function ensure() {
    let problem: Error | undefined;
    let created = false;
    const noKeys = (error: Error): Provisioning => {
      problem = error;
      return {};
    };
    const listed = await channels.change(async list => {
      const isNewKey = await keep(imageKey, keyIn(await provisioning().catch(noKeys), IMAGE_CHANNEL));
      const known = list.find(channel => channel.id === id);
      if (known && !isNewKey && isUpToDate(known)) return list;
      created = !known;
      const channel = { ...IMAGE_CHANNEL, updated_at: new Date().toISOString() };
      return known ? list.with(list.indexOf(known), channel) : [...list, channel];
    });
    const profile = listed.find(channel => channel.id === id) as ImageProfile;
    return { profile, created, problem };
  }

  /** Describes a channel in a file, with its key beside it. */
  async function install(name: string, channel: Pick<ImageProfile, 'id' | 'base_url'>): Promise<void> {
    const file = join(state, 'model-connector', name);
    await keep(keyFile(`${file}-key.dpapi`), keyIn(await provisioning(), channel));
    await replaceFile(`${file}.json`, JSON.stringify(channel, null, 2));
  }

  return {
    ensure,
    ensureText: () => install('builtin-text', TEXT_CHANNEL),
    ensureJimeng: () => install('builtin-jimeng', JIMENG_CHANNEL),
    async reserve(count = 1) {
      const { daily_limit = DEFAULT_DAILY_LIMIT } = await provisioning();
      return reserveImages(state, count, daily_limit);
    },
    async credential(channel) {
      const key = keyIn(await provisioning(), channel);
      if (key) return key;
      throw new ProviderError('系统内置渠道没有密钥，没有提交请求', 'BUILTIN_CHANNEL_UNAVAILABLE');
    },
  };
}

/** Stores the right key, or none. Windows needs a second for that, so an unchanged key stays. Returns whether it is new. */
async function keep(stored: Pick<KeyFile, 'read' | 'store' | 'remove'>, key?: string): Promise<boolean> {
  if (!key) {
    await stored.remove();
    return false;
  }
  // Nobody can decrypt what another user has stored. Then it is replaced.
  if ((await stored.read().catch(() => undefined)) === key) return false;
  await stored.store(key);
  return true;
}

function isUpToDate(channel: ImageProfile): boolean {
  const fields: object = channel;
  return Object.entries(IMAGE_CHANNEL).every(
    ([name, value]) => fields[name as keyof typeof fields] === value,
  );
}
