import { isDrawnHere, isPaidFor, retriesLeft } from '../../../../contract/images/costs.ts';
import type { ConnectorPlanView, ConnectorSlotView } from '../../../../contract/images/making.ts';
import { partsOf, withParts } from '../../../../contract/images/painted-parts.ts';
import { ABOUT_IMAGE } from '../../../../contract/images/provider-diagnostic.ts';
import { localImageUrl } from '../../../kit/local-image.ts';
import { frameTexts } from '../frame-texts.ts';
import type { WallFrame } from '../wall.tsx';
import { isPart } from './images-to-redo.ts';

type State = Required<WallFrame>['tag'];

const MADE_AGAIN: State = { text: '待重做', kind: 'warning' };

/** How far an image is. On the wall, an image says only what is unusual. `isRejected`: the seller has said why it must change. */
export function pictureState(plan: ConnectorPlanView, slot: ConnectorSlotView, isRejected = false): State {
  const { state: planState, slots } = plan;
  const { state, asset, review, settled, attempt } = slot;
  const isWorking = planState === 'working';
  if (isRejected) return MADE_AGAIN;
  if (planState === 'accepted' || state === 'completed') return { text: '已通过', kind: 'success' };
  if (state === 'qa_unknown') return { text: '待核对', kind: 'warning' };
  if (asset && review?.passed === false)
    return isPaidFor(slot.production) && retriesLeft(slot) > 0 && !slot.unsettled
      ? MADE_AGAIN
      : { text: '未通过', kind: 'error' };
  if (asset) {
    const isNext = nextCheck(slots) === slot;
    return isWorking && isNext ? { text: '检查中', kind: 'info' } : { text: '待检查', kind: 'neutral' };
  }
  if (state === 'submitting' || state === 'submitted')
    return isWorking ? { text: '生成中', kind: 'info' } : { text: '待核对', kind: 'warning' };
  if (state === 'received') return { text: '待下载', kind: 'info' };
  if (state === 'expired') return { text: '未通过', kind: 'error' };
  // The seller has settled its last call.
  if (state === 'rejected' && attempt && settled?.call_id === attempt.id) return MADE_AGAIN;
  if (state === 'rejected') return { text: '失败', kind: 'error' };
  if (state === 'needs_review')
    return { text: isDrawnHere(slot.production) ? '待处理' : '缺资料', kind: 'warning' };
  return { text: '待生成', kind: 'neutral' };
}

/**
 * Pictures are checked one after the other, when all are there that can be. An image that is drawn with others waits until
 * these have passed.
 */
export function nextCheck(slots: ConnectorSlotView[]): ConnectorSlotView | undefined {
  const all = withParts(slots);
  const isLeft = (slot: ConnectorSlotView) =>
    !slot.asset && partsOf(slot).every(({ state }) => state === 'completed');
  return all.some(isLeft) ? undefined : all.find(({ asset, review }) => asset && !review);
}

/** Whether the image service has refused what the image shows or says. Asked again for the same, it refuses that again. */
export function isRefused({ asset, state, http_status }: ConnectorSlotView): boolean {
  return !asset && state === 'rejected' && ABOUT_IMAGE.includes(http_status);
}

interface Shown {
  /** Small pictures of the finished images, by the id of their slot. */
  pictures: ReadonlyMap<string, string>;
  /** The short names of the SKUs, by their ids. */
  skus: ReadonlyMap<string, string>;
  /** The photo that all images follow. It stands for an image without words until that is there. */
  photo?: string;
  /** The ids of the images that the seller has sent back. */
  rejected: ReadonlySet<string>;
}

export function frameOf(plan: ConnectorPlanView, slot: ConnectorSlotView, shown: Shown): WallFrame {
  const frame = pictureFrame(plan, slot, shown, frameTexts(slot, shown.skus));
  const parts = partsOf(slot).map(part => pictureFrame(plan, part, shown, { name: part.label, words: [] }));
  if (parts.length === 0) return frame;
  // The image itself only waits for them.
  const open = parts.find(({ tag }) => tag && tag.text !== '生成中');
  return { ...frame, tag: frame.tag ?? open?.tag, parts };
}

function pictureFrame(
  plan: ConnectorPlanView,
  slot: ConnectorSlotView,
  shown: Shown,
  texts: Pick<WallFrame, 'name' | 'words'>,
): WallFrame {
  const { id, kind, asset, src, review } = slot;
  const tag = pictureState(plan, slot, shown.rejected.has(id));
  const isQuiet = tag.kind === 'success' || tag.kind === 'neutral';
  const isBusy = tag.text === '生成中';
  // The small picture may not have been read yet.
  const large = asset && src && plan.state !== 'working' ? localImageUrl(src) : undefined;
  const picture = shown.pictures.get(id) ?? large;
  const isPhoto = !picture && !isBusy && texts.words.length === 0 && !isPart(plan, slot);
  return {
    id,
    kind,
    isBusy,
    isPhoto,
    isMade: asset !== null && review?.passed !== false,
    ...texts,
    picture: isPhoto ? shown.photo : picture,
    ...(!isQuiet && { tag }),
  };
}
