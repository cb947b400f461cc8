import { BUILTIN_IMAGE_PROFILE, type ImageChannel } from '../../../contract/image-profiles.ts';
import { NO_MAIN_IMAGE } from '../../../contract/single-image.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { useAnswer } from '../../kit/use-answer.ts';

interface Props {
  isVideo: boolean;
  needsKey: boolean;
  hasPhoto: boolean;
  /** The one whose key will pay. */
  channel: ImageChannel | undefined;
}

/** What the seller has to know before the click: what is missing, or else who pays and how long it takes. */
export function Payer({ isVideo, needsKey, hasPhoto, channel }: Props) {
  const app = useAnswer('app.info', () => invokeInBackground('app.info'));
  if (!hasPhoto) return <span className="hint image-tool-missing">{NO_MAIN_IMAGE}</span>;
  if (isVideo) return <span className="hint">只写标题和镜头，不生成图片</span>;
  if (app.content?.image_simulation) return <span className="hint">模拟图片，不会真的生成，也不收费</span>;
  if (needsKey)
    return <span className="hint image-tool-missing">生成图片要用图片服务的密钥，现在还没有</span>;
  if (!channel) return null;
  const payer = channel.id === BUILTIN_IMAGE_PROFILE ? '由软件自带的密钥付费' : `由你的“${channel.name}”付费`;
  const facts = [payer, channel.price_note, '约 1 分钟'].filter(Boolean).join(' · ');
  return (
    <span className="hint image-tool-payer" title={facts}>
      {facts}
    </span>
  );
}
