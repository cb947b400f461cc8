import { BUILTIN_IMAGE_PROFILE } from '../../../contract/images/channels.ts';
import { ARK, JIMENG } from '../../../contract/service-addresses.ts';
import { capability, PROTOCOL } from '../sop-seedream-flash.ts';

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
