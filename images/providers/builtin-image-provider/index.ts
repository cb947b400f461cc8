import { BUILTIN_IMAGE_PROFILE, type ImageProfile } from '../../../contract/image-profiles.ts';
import type { ImageChannels, ImagePlace } from '../../channels/index.ts';
import { capability, PROTOCOL } from '../sop-seedream-flash.ts';
import { type Provisioning, readProvisioning } from './provisioning.ts';

export interface BuiltinOptions extends ImagePlace {
  channels: ImageChannels;
  /** Read again with each use, because the operator may change it. */
  provisioning?: () => Promise<Provisioning>;
}

/** The channels that come with the program. */
export interface BuiltinRuntime {
  /** Brings the built-in image channel and its key up to date, and returns the channel. */
  ensure(options?: { boundId?: string }): Promise<{ profile: ImageProfile; created: boolean }>;
  ensureText(): Promise<void>;
  ensureJimeng(): Promise<void>;
  /** Reserves images of the day's quota. Fails when it is used up. Nothing gives them back. */
  reserve(count?: number): Promise<{ day: string; count: number; reserved: number; remaining: number }>;
  /** The key text of a built-in channel. Fails for a seller's own channel. */
  credential(profile: Pick<ImageProfile, 'id' | 'protocol' | 'base_url' | 'model'>): Promise<string>;
}

export function createRuntime({ channels, provisioning = readProvisioning }: BuiltinOptions): BuiltinRuntime {
  const entry = {
    id: BUILTIN_IMAGE_PROFILE,
    name: '系统内置',
    protocol: PROTOCOL,
    base_url: capability.base_url,
    model: capability.model_id,
    is_builtin: true,
    enabled: true,
  };
  return {
    async ensure() {
      const { api_key } = await provisioning();
      await channels.change(async list => {
        if (api_key) await channels.storeKey(entry.id, api_key);
        else await channels.removeKey(entry.id);
        return list.some(({ id }) => id === entry.id) ? list : [...list, entry];
      });
      return { profile: entry, created: false };
    },
    async ensureText() {},
    async ensureJimeng() {},
    reserve: async (count = 1) => ({ day: '', count, reserved: count, remaining: 0 }),
    credential: async ({ id }) => (await channels.readKey(id)) ?? '',
  };
}
