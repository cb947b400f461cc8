import { EditOutlined, FileTextOutlined, KeyOutlined, PictureOutlined } from '@ant-design/icons';
import { memo, useEffect, useEffectEvent, useRef, useState } from 'react';
import { BUILTIN_IMAGE_PROFILE, singleImageChannel } from '../../../contract/images/channels.ts';
import { lacksHeadline, NO_HEADLINE, NO_MAIN_IMAGE } from '../../../contract/images/single-image.ts';
import type { Draft } from '../../../contract/listings/drafts.ts';
import { ImageChannelDialog } from '../../image-channels/index.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { FailedNotice } from '../../kit/page/index.ts';
import { startPolling, usePolled } from '../../kit/polling.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import type { RunAction } from '../draft-editor/index.ts';
import type { ChangeImages } from '../image-materials/previews.tsx';
import { MadeImage } from './made-image.tsx';
import { Making } from './making.tsx';
import { NotMadeNotice } from './not-made-notice.tsx';
import type { Ended } from './order-image.ts';
import { Payer } from './payer.tsx';
import { useListingImages } from './use-ordered-images.ts';
import { VideoScript } from './video-script.tsx';
import { WishFields } from './wish-fields.tsx';
import './image-tool.css';

interface Props {
  item: Draft;
  editable: boolean;
  act: RunAction;
  change: ChangeImages;
  /** Shows what others have changed in the stored listing, beside what the seller is typing. */
  follow(): Promise<void>;
  /** Leads to the field for the title, if the page has one. */
  giveTitle?(): void;
}

const CHANNELS_MS = 10_000;
const FOLLOW_MS = 1000;

/** Makes a new image from a listing's first main image. The seller can go on with the listing meanwhile. */
export const BuilderImageTool = memo(({ item, editable, act, change, follow, giveTitle }: Props) => {
  const [images, { wish, since, channel: paying, ended }] = useListingImages(item.id);
  const channels = usePolled(CHANNELS_MS, () => invokeInBackground('sop.image_profiles', {}, READ_LIMIT));
  const [inDialog, openDialog] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const tool = useRef<HTMLElement>(null);

  // The stored listing has the new image, and the page doesn't show it yet.
  const isBehind = item.revision < (ended?.revision ?? 0);
  useEffect(() => {
    if (isBehind && editable) return startPolling({ everyMs: () => FOLLOW_MS, read: follow });
  }, [isBehind, editable, follow]);

  // An order is refused when another channel would pay than the one on screen.
  const isRefused = ended?.kind === 'failed';
  const readChannels = useEffectEvent(channels.read);
  useEffect(() => {
    if (isRefused) void readChannels();
  }, [isRefused]);

  const isVideo = wish.scene === 'video_ad';
  const { content: known = [] } = channels;
  const channel = known.find(({ id }) => id === paying) ?? singleImageChannel(known);
  const own = singleImageChannel(known.filter(({ id }) => id !== BUILTIN_IMAGE_PROFILE));
  const hasPhoto = item.assets.some(({ category }) => category === 'main');
  /** Until the page shows the new image, the seller would take the button for another try. */
  const isArriving = isBehind && ended?.kind === 'made';
  const making = since !== undefined || isArriving;
  const needsTitle = hasPhoto && !making && lacksHeadline(wish.scene, item.form);
  const needsKey = hasPhoto && !needsTitle && !isVideo && channels.content !== undefined && !channel;
  /** What the listing lacks for this image. */
  const lack = needsTitle ? NO_HEADLINE : hasPhoto ? undefined : NO_MAIN_IMAGE;
  /** Why the channels could not be read. What was read before stays. */
  const unread = !isVideo && !channels.content && channels.failure;

  const make = (payer = channel?.id, anew = false) => void images.make(item, act, payer, anew);
  const repeat = ({ wish, channel }: Ended, anew?: boolean) => {
    // The pressed button goes away, and the others are disabled for a moment.
    tool.current?.focus();
    images.choose(item.id, wish);
    make(channel, anew);
  };
  const giveKey = () => {
    // The dialog gives the focus back to it.
    button.current?.focus();
    openDialog(true);
  };
  const close = () => {
    images.dismiss(item.id);
    button.current?.focus();
  };

  /** What the main button does next. Without `run`, it can do nothing yet. */
  const next = needsTitle
    ? { label: '填写标题', icon: <EditOutlined />, run: giveTitle }
    : needsKey
      ? { label: '填写密钥', icon: <KeyOutlined />, run: giveKey }
      : isVideo
        ? { label: '生成脚本', icon: <FileTextOutlined />, run: () => make() }
        : { label: '生成图片', icon: <PictureOutlined />, run: channel && (() => make()) };

  return (
    <section ref={tool} tabIndex={-1} className="image-tool" aria-label="AI图片">
      <p className="hint">
        {isVideo ? 'AI写短视频的标题和镜头，不生成图片。' : 'AI照着首图制作一张新图片，做好后自动放进商品。'}
      </p>
      <div className="controls">
        <ActionButton
          ref={button}
          uiRole={needsKey || needsTitle ? 'normal' : 'functional'}
          icon={next.icon}
          loading={making}
          disabled={!editable || !hasPhoto || !next.run}
          disabledReason={lack}
          onClick={next.run}
        >
          {next.label}
        </ActionButton>
        <WishFields wish={wish} disabled={making} choose={chosen => images.choose(item.id, chosen)} />
        {lack && <span className="hint image-tool-missing">{lack}</span>}
        {!lack && !isVideo && !unread && (
          <Payer needsKey={needsKey} channel={channel} openChannels={() => openDialog(true)} />
        )}
      </div>
      {unread && <FailedNotice inForm title="没能读到图片渠道" reason={unread} retry={channels.read} />}
      <div className="image-tool-outcome">
        {making && <Making since={since} isImage={!isVideo} />}
        {ended?.kind === 'made' && (
          <MadeImage item={item} editable={editable} change={change} close={close} id={ended.asset} />
        )}
        {ended?.kind === 'video' && <VideoScript text={ended.text} close={close} />}
        {ended && 'reason' in ended && (
          <NotMadeNotice
            ended={ended}
            own={own}
            editable={editable}
            giveKey={giveKey}
            repeat={(channel = ended.channel) => repeat({ ...ended, channel })}
            remake={() => repeat(ended, true)}
          />
        )}
      </div>
      <ImageChannelDialog
        open={inDialog}
        onClose={() => openDialog(false)}
        onSaved={content => {
          channels.show({ content });
          const isReplaced = ended?.kind === 'key' && ended.channel !== BUILTIN_IMAGE_PROFILE;
          if (isReplaced || isRefused) close();
        }}
      />
    </section>
  );
});
