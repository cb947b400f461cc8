import { LoadingOutlined } from '@ant-design/icons';
import { slotState } from '../../contract/rounds/slots.ts';
import type { ImageChange, ImageSlot, ImageSlotRequest, WorkState } from '../../contract/rounds/state.ts';
import { RunButton } from '../kit/actions/index.ts';
import { nextStep } from './next-step.ts';
import { changesPlace } from './places.ts';
import { useOpenRound } from './use-round.ts';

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

/** Says why there is no image yet, in its place. */
export function MissingImage({ request: { state } }: { request: ImageSlotRequest }) {
  const isWorking = state === 'generating' || state === 'querying';
  return (
    <div className="round-image" data-state={isWorking ? 'generating' : state}>
      {isWorking && <LoadingOutlined aria-hidden />}
      {PLACE_TEXTS[state]}
    </div>
  );
}

export interface PlaceProps {
  linkId: string;
  slot: ImageSlot;
  /** A new image for this place, which isn't adopted yet. */
  change?: ImageChange;
  closedReason: string;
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
