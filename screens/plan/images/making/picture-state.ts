import { isDrawnHere, isPaidFor, retriesLeft } from '../../../../contract/image-costs.ts';
import {
  ABOUT_IMAGE,
  type ConnectorPlanView,
  type ConnectorSlotView,
} from '../../../../contract/image-production.ts';
import { localImageUrl } from '../../../kit/local-image.ts';
import { frameTexts } from '../frame-texts.ts';
import type { WallFrame } from '../wall.tsx';

type State = Required<WallFrame>['tag'];

/** How far an image is. On the wall, an image says only what is unusual. */
export function pictureState(plan: ConnectorPlanView, slot: ConnectorSlotView): State {
  const { state: planState, slots, remaining } = plan;
  const { state, asset, review, settled, attempt } = slot;
  const isWorking = planState === 'working';
  if (planState === 'accepted' || state === 'completed') return { text: '已通过', kind: 'success' };
  if (state === 'qa_unknown') return { text: '待核对', kind: 'warning' };
  if (asset && review?.passed === false)
    return isPaidFor(slot.production) && retriesLeft(slot) > 0
      ? { text: '待重做', kind: 'warning' }
      : { text: '未通过', kind: 'error' };
  if (asset) {
    // They are checked one after the other, when all of them are there.
    const isNext = remaining === 0 && slots.find(({ review }) => !review) === slot;
    return isWorking && isNext ? { text: '检查中', kind: 'info' } : { text: '待检查', kind: 'neutral' };
  }
  if (state === 'submitting' || state === 'submitted')
    return isWorking ? { text: '生成中', kind: 'info' } : { text: '待核对', kind: 'warning' };
  if (state === 'received') return { text: '待下载', kind: 'info' };
  if (state === 'expired') return { text: '未通过', kind: 'error' };
  // The seller has settled its last call.
  if (state === 'rejected' && attempt && settled?.call_id === attempt.id)
    return { text: '待重做', kind: 'warning' };
  if (state === 'rejected') return { text: '失败', kind: 'error' };
  if (state === 'needs_review')
    return { text: isDrawnHere(slot.production) ? '待处理' : '缺资料', kind: 'warning' };
  return { text: '待生成', kind: 'neutral' };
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
}

export function frameOf(plan: ConnectorPlanView, slot: ConnectorSlotView, shown: Shown): WallFrame {
  const { id, kind, asset, src, review } = slot;
  const tag = pictureState(plan, slot);
  const isQuiet = tag.kind === 'success' || tag.kind === 'neutral';
  const isBusy = tag.text === '生成中';
  const texts = frameTexts(slot, shown.skus);
  // The small picture may not have been read yet.
  const large = asset && src && plan.state !== 'working' ? localImageUrl(src) : undefined;
  const picture = shown.pictures.get(id) ?? large;
  const isPhoto = !picture && !isBusy && texts.words.length === 0;
  return {
    ...{ id, kind, isBusy, isPhoto, isMade: asset !== null && review?.passed !== false },
    ...texts,
    picture: isPhoto ? shown.photo : picture,
    ...(!isQuiet && { tag }),
  };
}
