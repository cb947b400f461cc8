import { BUILTIN_IMAGE_PROFILE, type ImageChannel } from '../../../contract/images/channels.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { payerOf, useSimulation } from '../../kit/payer.ts';

interface Props {
  needsKey: boolean;
  /** The one that will make the image. */
  channel: ImageChannel | undefined;
  openChannels(): void;
}

/** Who pays for the next image and how long it takes. The seller reads it before the click. */
export function Payer({ needsKey, channel, openChannels }: Props) {
  const isSimulated = useSimulation();
  if (isSimulated) return <span className="hint">模拟图片，不会真的生成，也不收费</span>;
  if (needsKey) return <span className="hint image-tool-missing">请先填写图片服务的密钥</span>;
  if (!channel) return <span className="hint appears-late">正在读取图片渠道…</span>;
  const payer = payerOf(channel);
  return (
    <span className="hint image-tool-payer">
      <span title={payer}>{payer}</span>
      <span> · 约 1 分钟</span>
      {channel.id !== BUILTIN_IMAGE_PROFILE && (
        <ActionButton type="link" size="small" icon={null} onClick={openChannels}>
          图片渠道
        </ActionButton>
      )}
    </span>
  );
}
