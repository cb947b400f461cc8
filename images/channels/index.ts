import { join } from 'node:path';
import type { ImageProfile } from '../../contract/images/channels.ts';
import { isRecord } from '../../contract/payload.ts';
import { DamagedFileError, readJson, replaceFile } from '../../platform/files.ts';
import { createTurns } from '../../platform/turns.ts';
import { keyFile } from './key-file.ts';

/** Where everything is kept that has to do with image services. */
export interface ImagePlace {
  /** The project root. */
  root: string;
  /**
   * The folder `runtime` of the project. A simulation has another one, so that nothing simulated is ever taken for real:
   * keys, quota, requests and received images lie there.
   */
  state: string;
}

/** The image channels that the seller has set up, and the built-in one. Nobody else changes their file or their keys. */
export interface ImageChannels {
  /** In the order of the file. Without a file, there are none. Fails when it is damaged. */
  list(): Promise<ImageProfile[]>;
  /** The channel with this id, if it has a key. */
  findUsable(id: unknown): Promise<ImageProfile | undefined>;
  hasKey(channel: Pick<ImageProfile, 'id'>): boolean;
  /** Undefined when none is stored. */
  readKey(id: string): Promise<string | undefined>;
  storeKey(id: string, key: string): Promise<void>;
  removeKey(id: string): Promise<void>;
  /**
   * Replaces the list by what `change` makes of it. Only one change runs at a time, so keys are stored within one, too.
   * When `change` fails or returns the same list, the file stays as it is.
   */
  change(change: (channels: ImageProfile[]) => Promise<ImageProfile[]>): Promise<ImageProfile[]>;
}

/** The id of a channel names the file of its key. */
export const CHANNEL_ID = /^[\w-]{1,100}$/;

/** In a simulation, it stands in for every key that isn't stored. */
export const SIMULATED_KEY = 'simulated-key';

const inTurn = createTurns();

export function openChannels({ root, state }: ImagePlace, { simulated = false } = {}): ImageChannels {
  const file = join(root, 'runtime/image-connector/profiles.json');
  const keyOf = (id: string) => keyFile(join(state, 'image-connector/keys', `${id}.dpapi`));

  async function list(): Promise<ImageProfile[]> {
    try {
      const channels = (await readJson(file, { limit: Infinity })) ?? [];
      if (Array.isArray(channels) && channels.every(isChannel)) return channels;
      throw new DamagedFileError('The file has no list of channels');
    } catch (cause) {
      if (!(cause instanceof DamagedFileError)) throw cause;
      const remedy = `文件已原样保留：${file}。请把它移到别处，再重新设置图片渠道`;
      throw new DamagedFileError(`图片渠道的设置文件已损坏，无法读取。${remedy}`, { cause });
    }
  }

  function hasKey({ id }: Pick<ImageProfile, 'id'>): boolean {
    return CHANNEL_ID.test(id) && (simulated || keyOf(id).exists());
  }

  return {
    list,
    hasKey,
    async findUsable(id) {
      const channel = (await list()).find(known => known.id === id);
      return channel && hasKey(channel) ? channel : undefined;
    },
    async readKey(id) {
      const key = CHANNEL_ID.test(id) ? await keyOf(id).read() : undefined;
      return key ?? (simulated ? SIMULATED_KEY : undefined);
    },
    storeKey: (id, key) => keyOf(id).store(key),
    removeKey: id => keyOf(id).remove(),
    change: change =>
      inTurn(file, async () => {
        const before = await list();
        const after = await change(before);
        if (after !== before) await replaceFile(file, JSON.stringify(after, null, 2));
        return after;
      }),
  };
}

function isChannel(entry: unknown): entry is ImageProfile {
  return isRecord(entry) && typeof entry.id === 'string';
}
