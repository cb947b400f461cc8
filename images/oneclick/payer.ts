import {
  BUILTIN_IMAGE_PROFILE,
  type ImageProfile,
  singleImageChannel,
} from '../../contract/images/channels.ts';
import type { ImageChannels } from '../channels/index.ts';

export interface PayerOptions {
  channels: Pick<ImageChannels, 'list' | 'hasKey'>;
  /** Whether the program's own channel has a key for texts, too. */
  hasTextKey(): Promise<boolean>;
}

/** The channel whose key pays for a whole set, its texts included. */
export async function findPayer({ channels, hasTextKey }: PayerOptions): Promise<ImageProfile | undefined> {
  const listed = (await channels.list()).map(channel => ({ ...channel, has_key: channels.hasKey(channel) }));
  const isBuiltinWhole = await hasTextKey();
  return singleImageChannel(listed.filter(({ id }) => isBuiltinWhole || id !== BUILTIN_IMAGE_PROFILE));
}
