/*
 * Answers the commands for listing, saving and testing image channels. Listing and saving both end
 * in `listed`, which adds to each stored channel whether it has a key and what its protocol can
 * do.
 */
import type { AnswersOf } from '../../contract/commands/index.ts';
import type { ImageChannel, ImageProfile } from '../../contract/images/channels.ts';
import { refuse } from '../../platform/refusal.ts';
import { waitAtMost } from '../../platform/wait.ts';
import { endpoint } from '../channels/address.ts';
import type { ImageChannels } from '../channels/index.ts';
import type { BuiltinRuntime } from '../providers/builtin-image-provider/index.ts';
import { all } from '../providers/sop-image-capabilities.ts';
import { saveChannel } from './save-channel.ts';
import { tlsProbe } from './try-connection.ts';

interface ConnectorHost {
  images: { channels: ImageChannels; builtin: Pick<BuiltinRuntime, 'ensure'> };
}

/** The list waits this long for the built-in channel, whose key the operator may have changed. */
const INSTALL_LIMIT_MS = 5000;

/** What the seller does with image channels. */
export const channelCommands = {
  async 'sop.image_profiles'(_, { images: { channels, builtin } }) {
    // A failed installation must not take the other channels from the seller, so it only ends the
    // wait. The list is read afterwards and includes a channel installed in the meantime.
    const ready = builtin.ensure().catch(() => {});
    await waitAtMost(INSTALL_LIMIT_MS, ready);
    return listed(await channels.list(), channels);
  },
  async 'sop.image_profile_save'(form, { images: { channels } }) {
    return listed(await saveChannel(channels, form), channels);
  },
  async 'sop.image_connection_test'({ profile_id }, { images: { channels } }) {
    // Looks among the stored channels only, so a form has to be saved before its address can be
    // tested.
    const channel = (await channels.list()).find(({ id }) => id === profile_id);
    if (!channel) throw refuse('先保存图片渠道');
    return tlsProbe(endpoint(channel.base_url));
  },
  'sop.image_capabilities': all,
} satisfies Partial<AnswersOf<'host', ConnectorHost>>;

/**
 * The capability is `undefined` for a protocol that isn't known here, and the channel stays in the
 * list.
 */
function listed(list: ImageProfile[], channels: ImageChannels): ImageChannel[] {
  return list.map(channel => ({
    ...channel,
    has_key: channels.hasKey(channel),
    capability: all().find(({ protocol }) => protocol === channel.protocol),
  }));
}
