import type { AnswersOf } from '../../contract/commands/index.ts';
import type { ImageChannel } from '../../contract/image-profiles.ts';
import { refuse } from '../../platform/refusal.ts';
import { waitAtMost } from '../../platform/wait.ts';
import type { ImageChannels } from '../channels/index.ts';
import type { BuiltinRuntime } from '../providers/builtin-image-provider/index.ts';
import { all, capabilityFor } from '../providers/sop-image-capabilities.ts';

interface ConnectorHost {
  images: { channels: ImageChannels; builtin: Pick<BuiltinRuntime, 'ensure'> };
}

/** The list waits this long for the built-in channel, whose key the operator may have changed. */
const INSTALL_LIMIT_MS = 5000;

/** What the seller does with image channels. */
export const channelCommands = {
  async 'sop.image_profiles'(_, { images }) {
    const ready = images.builtin.ensure().catch(() => {});
    await waitAtMost(INSTALL_LIMIT_MS, ready);
    return listProfiles(images.channels);
  },
  'sop.image_profile_save': () => Promise.reject(refuse('…')),
  'sop.image_connection_test': () => Promise.reject(refuse('…')),
  'sop.image_capabilities': all,
} satisfies Partial<AnswersOf<'host', ConnectorHost>>;

async function listProfiles(channels: ImageChannels): Promise<ImageChannel[]> {
  return (await channels.list()).map(channel => ({
    ...channel,
    has_key: channels.hasKey(channel),
    capability: capabilityFor(channel.protocol),
  }));
}
