import { Select } from 'antd';
import type { ReactNode } from 'react';
import {
  BUILTIN_IMAGE_PROFILE,
  type ChannelIdentity,
  type ImageProfile,
  isSameChannel,
} from '../../../contract/images/channels.ts';
import { profileDisplayName } from '../../kit/image-channels.ts';
import { usePageState } from '../../kit/page-state.ts';
import { readStored, writeStored } from '../../kit/storage.ts';
import type { Editor } from '../plan-editor/editor.ts';
import { isHandedOver } from './edit-planned-images.ts';

/** The id of the channel that the seller has chosen last, for whichever product. */
const LAST_CHANNEL = 'plan.image-channel';

/** A channel, as far as the seller has to know it before they agree to its costs. */
export type Maker = ChannelIdentity & Pick<ImageProfile, 'price_note'>;

/** The channel that makes the images. Those that were ordered before the rest of their plan was adopted stay with theirs. */
export function useChannel(
  { job, facts, channels: { usable = [] } }: Editor,
  isDrawn: boolean,
): { channel?: Maker; choice?: ReactNode } {
  const [chosen, choose] = usePageState(`images.channel:${job.id}`, '');
  const { adopted_version: version } = facts.record;
  if (isDrawn) return { channel: anyChannel(usable, version?.image_profile) };
  const isBound = isHandedOver(job) && version?.freeze_mode === 'image_only';
  const ordered = isBound ? version.image_profile?.id : undefined;
  const wishes = ordered ? [ordered] : [chosen, facts.policy.image_profile_id, readStored(LAST_CHANNEL)];
  const found = wishes.map(id => usable.find(channel => channel.id === id)).find(Boolean);
  const channel = found ?? (ordered ? undefined : usable[0]);
  const choice = usable.length > 0 && (
    <Select
      className="suite-bar-channel"
      aria-label="图片渠道"
      placeholder="原来的渠道已停用"
      disabled={ordered !== undefined}
      options={usable.map(channel => ({ value: channel.id, label: profileDisplayName(channel) }))}
      value={channel?.id}
      onChange={id => {
        writeStored(LAST_CHANNEL, id);
        choose(id);
      }}
    />
  );
  return { channel, choice };
}

/** An order names a channel also when templates draw all images. The one that comes with the program is always there. */
function anyChannel(usable: ChannelIdentity[], chosen: ChannelIdentity | undefined): ChannelIdentity {
  const isThere =
    chosen?.id === BUILTIN_IMAGE_PROFILE || usable.some(channel => chosen && isSameChannel(chosen, channel));
  return chosen && isThere ? chosen : { id: BUILTIN_IMAGE_PROFILE, protocol: '', model: '' };
}
