import { KeyOutlined, LoadingOutlined, PictureOutlined } from '@ant-design/icons';
import { Select } from 'antd';
import { memo, useEffect, useRef, useState } from 'react';
import type { Draft } from '../../../contract/drafts.ts';
import { BUILTIN_IMAGE_PROFILE, singleImageChannel } from '../../../contract/image-profiles.ts';
import { NO_MAIN_IMAGE } from '../../../contract/single-image.ts';
import { ImageChannelDialog } from '../../images/channel-editor/index.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { Duration } from '../../kit/duration.tsx';
import { FailedNotice } from '../../kit/page/index.ts';
import { usePolled } from '../../kit/polling.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import type { RunAction } from '../draft-editor/index.ts';
import type { ChangeImages } from '../image-materials/previews.tsx';
import { MadeImage } from './made-image.tsx';
import { NotMadeNotice } from './not-made-notice.tsx';
import { Payer } from './payer.tsx';
import { builderImageScenes, builderPatternKinds, PLACES } from './scenes.ts';
import { useListingImages } from './use-listing-images.ts';
import { VideoScript } from './video-script.tsx';
import './image-tool.css';

interface Props {
  item: Draft;
  editable: boolean;
  act: RunAction;
  change: ChangeImages;
  /** Shows what others have changed in the stored listing, beside what the seller is typing. */
  follow(): Promise<void>;
}

const CHANNELS_MS = 10_000;
const FOLLOW_MS = 1000;

/** Makes a new image from a listing's first main image. The seller can go on with the listing meanwhile. */
export const BuilderImageTool = memo(({ item, editable, act, change, follow }: Props) => {
  const [images, { wish, since, ended }] = useListingImages(item.id);
  const channels = usePolled(CHANNELS_MS, () => invokeInBackground('sop.image_profiles', {}, READ_LIMIT));
  const [inDialog, openDialog] = useState(false);
  const button = useRef<HTMLButtonElement>(null);

  // The stored listing has the new image, and the page doesn't show it yet.
  const isBehind = item.revision < (ended?.revision ?? 0);
  useEffect(() => {
    if (!isBehind || !editable) return;
    void follow();
    const timer = setInterval(() => void follow(), FOLLOW_MS);
    return () => clearInterval(timer);
  }, [isBehind, editable, follow]);

  const isVideo = wish.scene === 'video_ad';
  const channel = singleImageChannel(channels.content ?? []);
  const needsKey = !isVideo && channels.content !== undefined && !channel;
  const hasPhoto = item.assets.some(({ category }) => category === 'main');

  const make = async () => {
    await images.make(item.id, act, isVideo ? undefined : channel?.id);
    // When the order was refused, another one may have to pay now.
    void channels.read();
  };
  const giveKey = () => {
    // The dialog returns the focus to it.
    button.current?.focus();
    openDialog(true);
  };

  return (
    <section className="image-tool" aria-label="AI图片">
      <p className="hint">AI照着首图制作一张新图片，做好后自动放进商品。</p>
      <div className="controls">
        <ActionButton
          ref={button}
          uiRole="functional"
          icon={needsKey ? <KeyOutlined /> : <PictureOutlined />}
          loading={since !== undefined}
          disabled={!needsKey && (!editable || !hasPhoto || !(isVideo || channel))}
          disabledReason={hasPhoto ? undefined : NO_MAIN_IMAGE}
          onClick={() => (needsKey ? giveKey() : void make())}
        >
          {needsKey ? '填写密钥' : isVideo ? '生成脚本' : '生成图片'}
        </ActionButton>
        <Select
          className="image-tool-scene"
          aria-label="生成内容"
          options={builderImageScenes}
          value={wish.scene}
          disabled={since !== undefined}
          onChange={scene => images.choose(item.id, { scene })}
        />
        {wish.scene === 'sku_pattern' && (
          <Select
            className="image-tool-choice"
            aria-label="图案种类"
            options={builderPatternKinds}
            value={wish.option}
            disabled={since !== undefined}
            onChange={option => images.choose(item.id, { option })}
          />
        )}
        {!isVideo && (
          <Select
            className="image-tool-choice"
            aria-label="图片位置"
            options={PLACES}
            value={wish.category}
            disabled={since !== undefined}
            onChange={category => images.choose(item.id, { category })}
          />
        )}
        <Payer {...{ isVideo, needsKey, hasPhoto, channel }} />
      </div>
      {!channels.content && channels.failure && (
        <FailedNotice inForm title="图片渠道没有读取成功" reason={channels.failure} retry={channels.read} />
      )}
      {since !== undefined && (
        <div className="image-tool-news" role="status">
          <span className="asset-thumb">
            <LoadingOutlined aria-hidden />
          </span>
          <div>
            <strong>
              正在生成 · 已用 <Duration since={since} />
            </strong>
            <p className="hint">可以接着填写，也可以去其他页面。</p>
          </div>
        </div>
      )}
      {ended?.kind === 'made' && (
        <MadeImage {...{ item, editable, change }} id={ended.asset} close={() => images.dismiss(item.id)} />
      )}
      {ended?.kind === 'video' && <VideoScript text={ended.text} close={() => images.dismiss(item.id)} />}
      {ended && 'reason' in ended && (
        <NotMadeNotice
          ended={ended}
          isBuiltin={channel?.id === BUILTIN_IMAGE_PROFILE}
          editable={editable}
          giveKey={giveKey}
          repeat={() => {
            images.choose(item.id, ended.wish);
            void make();
          }}
        />
      )}
      <ImageChannelDialog
        open={inDialog}
        onClose={() => openDialog(false)}
        onSaved={content => {
          channels.show({ content });
          if (ended?.kind === 'key') images.dismiss(item.id);
        }}
      />
    </section>
  );
});
