import { LoadingOutlined } from '@ant-design/icons';
import { Tooltip } from 'antd';
import { memo } from 'react';
import { slotState } from '../../../contract/rounds/slots.ts';
import type {
  ImageChange,
  ImageEntry,
  ImageSlot,
  ImageSlotRequest,
  WorkState,
} from '../../../contract/rounds/state.ts';
import { ActionButton, RunButton } from '../../kit/actions/index.ts';
import { StatusTag, type Tone } from '../../kit/tones.tsx';
import { SlotThumbnail } from '../slot-thumbnail.tsx';
import { useOpenRound, useRound } from '../use-round.ts';
import { useClosedReason } from './closed-reason.ts';
import { changesPlace, goTo, newImagePlace } from './places.ts';
import { nextStep } from './redraw.ts';

const PLACE_TEXTS: Record<WorkState, string> = {
  waiting: '等待',
  generating: '生成中',
  completed: '已完成',
  failed: '失败',
  unknown: '结果未知',
  querying: '查询中',
  not_found: '没有找到',
  stopped: '已停止',
};

const CHANGE_TAGS: Record<WorkState, [text: string, tone: Tone]> = {
  waiting: ['等待重画', 'neutral'],
  generating: ['重画中', 'info'],
  completed: ['待采用', 'warning'],
  failed: ['重画失败', 'error'],
  unknown: ['结果未知', 'warning'],
  querying: ['查询中', 'info'],
  not_found: ['没有找到', 'warning'],
  stopped: ['已停止', 'neutral'],
};

/** What has become of a new image. */
export function changeTag({ request }: ImageChange): [text: string, tone: Tone] {
  return CHANGE_TAGS[request.state];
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
  const { state } = request;
  const isWorking = state === 'generating' || state === 'querying';
  // Without a key, nothing comes however long the seller waits.
  const isMissing = state === 'waiting' && isIdle;
  return (
    <div className="round-image" data-state={isWorking ? 'generating' : state}>
      {isWorking && <LoadingOutlined aria-hidden />}
      {isMissing ? '还没有图片' : PLACE_TEXTS[state]}
    </div>
  );
}

/** There is no next step while an image is being made, or will be. A new image that has failed has it in its band. */
export function WayOut({ linkId, slot, change, closedReason }: PlaceProps) {
  const round = useOpenRound();
  const { state } = (change ?? slot).request;
  const isComing = state === 'generating' || state === 'querying' || slotState(slot) === 'waiting';
  if (isComing || (change && !change.version_id)) return null;
  const { text, run } = nextStep(round, linkId, slot, change);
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
      run={run}
    >
      {text}
    </RunButton>
  );
}
