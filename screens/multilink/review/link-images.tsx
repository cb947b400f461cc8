import { LoadingOutlined } from '@ant-design/icons';
import { Tooltip } from 'antd';
import { memo } from 'react';
import { requestState, type SlotState, slotState } from '../../../contract/rounds/slots.ts';
import type { ImageChange, ImageEntry, ImageSlot, ImageSlotRequest } from '../../../contract/rounds/state.ts';
import { ActionButton, RunButton } from '../../kit/actions/index.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { StatusTag, type Tone } from '../../kit/tones.tsx';
import { SlotThumbnail } from '../slot-thumbnail.tsx';
import { useOpenRound, useRound } from '../use-round.ts';
import { useClosedReason } from './closed-reason.ts';
import { changesPlace, goTo, newImagePlace } from './places.ts';
import { lastRequest, queryImage, redrawImage } from './redraw.ts';

export const PLACE_TEXTS: Record<Exclude<SlotState, 'completed'>, string> = {
  waiting: '等待',
  generating: '生成中',
  failed: '失败',
  unknown: '结果未知',
  not_found: '没有找到',
  stopped: '已停止',
};

const CHANGE_TAGS: Record<SlotState, [text: string, tone: Tone]> = {
  waiting: ['等待重画', 'neutral'],
  generating: ['重画中', 'info'],
  completed: ['待采用', 'warning'],
  failed: ['重画失败', 'error'],
  unknown: ['结果未知', 'warning'],
  not_found: ['没有找到', 'warning'],
  stopped: ['已停止', 'neutral'],
};

/** What has become of a new image. */
export function changeTag({ request }: ImageChange): [text: string, tone: Tone] {
  return request.querying ? ['查询中', 'info'] : CHANGE_TAGS[requestState(request)];
}

/** The main images of a link in one row, in the order of the listing. */
export function LinkImages({ linkId }: { linkId: string }) {
  const { slots, order } = useRound(({ images }) => images.links[linkId] as ImageEntry);
  const changes = useRound(({ manual_changes }) => manual_changes[linkId]?.images);
  const closedReason = useClosedReason(linkId);
  return (
    <ol className="round-images">
      {order.map(id => {
        const slot = slots.find(({ slot_id }) => slot_id === id);
        const change = changes?.find(({ slot_id }) => slot_id === id);
        return slot && <Place key={id} {...{ linkId, slot, change, closedReason }} />;
      })}
    </ol>
  );
}

interface PlaceProps {
  linkId: string;
  slot: ImageSlot;
  /** A new image for this place, which isn't adopted yet. */
  change?: ImageChange;
  closedReason: string;
}

const Place = memo(({ linkId, slot, change, closedReason }: PlaceProps) => {
  const { display_index, label, current_version_id, similarity_reminder, notice } = slot;
  const reminder = [similarity_reminder, notice].filter(Boolean).join('；');
  return (
    <li>
      {current_version_id ? (
        <SlotThumbnail {...{ linkId, slot }} versionId={current_version_id} />
      ) : (
        <MissingImage linkId={linkId} request={slot.request} />
      )}
      {reminder && (
        <Tooltip title={reminder}>
          <StatusTag className="round-image-reminder" kind="warning" aria-label={reminder}>
            {similarity_reminder ? '相似' : '提示'}
          </StatusTag>
        </Tooltip>
      )}
      <div className="round-image-foot">
        <span title={label}>{`图片${display_index}`}</span>
        {change ? <ToChange {...{ linkId, slot, change }} /> : <WayOut {...{ linkId, slot, closedReason }} />}
      </div>
    </li>
  );
});

/** The seller decides about a new image in its band, which can be out of sight. */
function ToChange({ linkId, slot, change }: Required<Omit<PlaceProps, 'closedReason'>>) {
  if (!change.version_id) return <span>{changeTag(change)[0]}</span>;
  return (
    <ActionButton
      type="text"
      size="small"
      icon={null}
      aria-label={`去采用图片${slot.display_index}`}
      onClick={() => goTo(newImagePlace(linkId, slot.slot_id), 'nearest')}
    >
      去采用
    </ActionButton>
  );
}

/** Says why there is no image yet, in its place. */
export function MissingImage({ linkId, request }: { linkId: string; request: ImageSlotRequest }) {
  const isIdle = useRound(({ images }) => images.links[linkId]?.scheduler.state === 'idle');
  const state = requestState(request);
  const isWorking = request.querying || state === 'generating';
  const text = request.querying ? '查询中' : state === 'completed' ? '' : PLACE_TEXTS[state];
  // The service is too busy or out of reach.
  const isLater = state === 'generating' && !request.querying && request.error !== '';
  // Without a key, nothing comes however long the seller waits.
  const isMissing = state === 'waiting' && isIdle;
  return (
    <div
      className="round-image"
      data-state={isWorking ? 'generating' : state}
      title={isLater ? userErrorText(request.error) : undefined}
    >
      {isWorking && !isLater && <LoadingOutlined aria-hidden />}
      {isMissing ? '还没有图片' : isLater ? '稍后自动重试' : text}
    </div>
  );
}

/**
 * The one step that makes sense for an image. There is none while it is being made, or will be. A new image that has failed
 * has it in its band.
 */
export function WayOut({ linkId, slot, change, closedReason }: PlaceProps) {
  const round = useOpenRound();
  const request = lastRequest(slot, change && [change]);
  const state = requestState(request);
  const isComing = request.querying || state === 'generating' || slotState(slot) === 'waiting';
  if (isComing || (change && !change.version_id)) return null;
  const isUnknown = state === 'unknown';
  const text = isUnknown ? '查询' : state === 'not_found' ? '再画一张' : '重画';
  return (
    <RunButton
      type="text"
      size="small"
      icon={null}
      aria-label={`${text}图片${slot.display_index}`}
      // The button goes with the click, and the new image has its band there.
      data-next-place={changesPlace(linkId)}
      disabled={closedReason !== ''}
      disabledReason={closedReason}
      run={() => (isUnknown ? queryImage(round, linkId, slot.slot_id) : redrawImage(round, linkId, slot))}
    >
      {text}
    </RunButton>
  );
}
