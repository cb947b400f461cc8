import { LoadingOutlined } from '@ant-design/icons';
import type { ImageChange, ImageSlot, ImageSlotRequest, WorkState } from '../../contract/rounds/state.ts';
import { slotState } from '../../contract/rounds/state.ts';
import { userErrorText } from '../kit/error-text.ts';
import type { Tone } from '../kit/state-colors.tsx';
import { useIsClosed } from './closed-reason.ts';
import { SlotThumbnail } from './image-thumbnail.tsx';
import { LinkButton } from './link-button.tsx';
import { changesPlace } from './places.ts';
import { nextStep } from './redraw-image.ts';
import { useOpenRound, useRound } from './use-round.ts';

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

/** What has become of a new image. */
export const CHANGE_TAGS: Record<WorkState, [text: string, tone: Tone]> = {
  waiting: ['等待重画', 'neutral'],
  generating: ['重画中', 'info'],
  completed: ['待采用', 'warning'],
  failed: ['重画失败', 'error'],
  unknown: ['结果未知', 'warning'],
  querying: ['查询中', 'info'],
  not_found: ['没有找到', 'warning'],
  stopped: ['已停止', 'neutral'],
};

export interface PlaceProps {
  linkId: string;
  slot: ImageSlot;
  /** A new image for this place, which isn't adopted yet. */
  change?: ImageChange;
}

/** The image that is used, or the new one. While there is none, its place says why. */
export function PlacedImage({ linkId, slot, change }: PlaceProps) {
  const versionId = change ? change.version_id : slot.current_version_id;
  if (versionId) return <SlotThumbnail linkId={linkId} slot={slot} versionId={versionId} />;
  return <MissingImage linkId={linkId} request={(change ?? slot).request} />;
}

function MissingImage({ linkId, request }: { linkId: string; request: ImageSlotRequest }) {
  const flow = useRound(({ images }) => images.links[linkId]?.scheduler.state);
  const isClosed = useIsClosed();
  const { state } = request;
  const isWorking = state === 'generating' || state === 'querying';
  // The service is too busy or out of reach.
  const isLater = state === 'generating' && request.error !== '';
  // In a link that pauses or is switched off, nothing is tried again.
  const later = flow === 'paused' || isClosed ? PLACE_TEXTS.waiting : '稍后自动重试';
  // Without a key, nothing comes however long the seller waits.
  const isMissing = state === 'waiting' && flow === 'idle';
  return (
    <div
      className="round-image"
      data-state={state}
      title={isLater ? userErrorText(request.error) : undefined}
    >
      {isWorking && !isLater && <LoadingOutlined aria-hidden />}
      {isMissing ? '还没有图片' : isLater ? later : PLACE_TEXTS[state]}
    </div>
  );
}

/** There is none while an image is being made, or will be. A new image that has failed has its button in its band. */
export function NextStepButton({ linkId, slot, change }: PlaceProps) {
  const round = useOpenRound();
  const { state } = (change ?? slot).request;
  const isComing = state === 'generating' || state === 'querying' || slotState(slot) === 'waiting';
  if (isComing || (change && !change.version_id)) return null;
  const { text, run } = nextStep(round, linkId, slot, change);
  return (
    <LinkButton
      aria-label={`${text}图片${slot.display_index}`}
      // The button goes with the click, and the new image has its band there.
      data-next-place={changesPlace(linkId)}
      run={run}
    >
      {text}
    </LinkButton>
  );
}
