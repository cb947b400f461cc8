import type { ImageProfile } from '../../../contract/images/channels.ts';
import { ARK, JIMENG } from '../../../contract/service-addresses.ts';
import { ProviderError } from '../provider-error.ts';
import { IMAGE_CHANNEL, JIMENG_CHANNEL, TEXT_CHANNEL } from './channels.ts';
import type { Provisioning } from './provisioning.ts';

/** Where the key of a built-in channel may go, and what the operator has supplied for it. */
interface BuiltinKey {
  base_url: string;
  from(supplied: Provisioning): string | undefined;
}

const IMAGE_KEY: BuiltinKey = { base_url: ARK.address, from: ({ api_key }) => api_key };
const TEXT_KEY: BuiltinKey = { base_url: ARK.address, from: ({ text }) => text?.api_key };
const JIMENG_KEY: BuiltinKey = {
  base_url: JIMENG.address,
  from: ({ jimeng }) =>
    jimeng?.access_key_id && jimeng.secret_access_key ? JSON.stringify(jimeng) : undefined,
};

const KEYS = new Map([
  [IMAGE_CHANNEL.id, IMAGE_KEY],
  ['system-builtin-seedream-pro', IMAGE_KEY],
  [TEXT_CHANNEL.id, TEXT_KEY],
  [JIMENG_CHANNEL.id, JIMENG_KEY],
]);

/** The supplied key text of a built-in channel. A channel of the seller, or one with another address, never gets it. */
export function keyIn(
  supplied: Provisioning,
  { id, base_url }: Pick<ImageProfile, 'id' | 'base_url'>,
): string | undefined {
  const key = KEYS.get(id);
  if (key?.base_url === base_url) return key?.from(supplied);
  throw new ProviderError('该历史图片渠道不能使用内置服务，请新建图片轮次', 'BUILTIN_CHANNEL_UNAVAILABLE');
}
