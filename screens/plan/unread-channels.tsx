import { FailedNotice } from '../kit/page/index.ts';
import { type ImageChannels, readImageChannels } from './usable-channels.ts';

/** Beside the choice that the image channels are for. */
export function UnreadChannels({ channels: { failure } }: { channels: ImageChannels }) {
  if (!failure) return null;
  return <FailedNotice inForm title="没能读到图片渠道" reason={failure} retry={readImageChannels} />;
}
