import { BUILTIN_IMAGE_PROFILE, type ImageProfile } from '../../../contract/image-profiles.ts';
import { ARK, JIMENG } from '../../../contract/services.ts';
import { ProviderError } from '../provider-error.ts';
import { capability, PROTOCOL } from '../sop-seedream-flash.ts';
import type { Provisioning } from './provisioning.ts';

/** It is listed with the channels of the seller. */
export const IMAGE_CHANNEL = {
  id: BUILTIN_IMAGE_PROFILE,
  name: '系统内置',
  display_name: '系统内置',
  protocol: PROTOCOL,
  base_url: ARK.address,
  model: capability.model_id,
  model_version: capability.model_version,
  capability_version: capability.version,
  is_builtin: true,
  builtin: true,
  enabled: true,
  key_managed_by: 'system',
  key_exportable: false,
};

/** This one and the next are in no list. Each has a file of its own. */
export const TEXT_CHANNEL = {
  id: 'system-builtin-text',
  model: 'doubao-seed-2-0-lite-260428',
  base_url: ARK.address,
};

export const JIMENG_CHANNEL = {
  id: 'system-builtin-jimeng46',
  protocol: 'jimeng46_cv',
  model: JIMENG.model,
  base_url: JIMENG.address,
  key_contract: ['access_key_id', 'secret_access_key', 'storage_access_key_id', 'storage_secret_access_key'],
};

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
