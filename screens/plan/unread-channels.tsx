import { FailedNotice } from '../kit/page/index.ts';
import { type ImageChannels, readImageChannels } from './image-source.ts';

interface Props {
  /** The id of the product. */
  id: string;
  channels: ImageChannels;
}

/** Beside the choice that the image channels are for. */
export function UnreadChannels({ id, channels: { failure, isNotOpen } }: Props) {
  if (!failure || isNotOpen) return null;
  return (
    <FailedNotice inForm title="图片渠道没有读取成功" reason={failure} retry={() => readImageChannels(id)} />
  );
}
