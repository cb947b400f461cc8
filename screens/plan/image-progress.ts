import { plannedImages } from '../../contract/images/plan-draft.ts';
import { isWaiting } from '../../contract/images/planned-image.ts';
import { KEY_REFUSED } from '../../contract/images/single-image.ts';
import {
  IMAGES_FINISHED,
  isChannelProducer,
  isOpenOrder,
  type ProgressStatus,
} from '../../contract/products/orders.ts';
import { sellerText } from '../../contract/seller-texts/index.ts';
import { userErrorText } from '../kit/error-text.ts';
import { withoutServiceCode } from '../kit/service-code.ts';
import type { Tone } from '../kit/state-colors.tsx';
import { imageOrder, isStartedHere } from './image-source.ts';
import type { PlannedJob } from './open-product/index.ts';

/** How far the images are that were ordered for a product. All pages say it in the same words. */
export interface ImageProgress {
  tag: string;
  tone: Tone;
  /** In a few words. */
  short: string;
  /** What the seller should know, in a sentence without its full stop. */
  text: string;
  /** Nothing goes on before the seller has done something. */
  needsSeller: boolean;
  /** Only when they can begin, or go on, on the page of the images. */
  advice?: string;
}

/** The next step for images that are ordered, or can be. */
export const BEGIN_IMAGES = '请到“商品图片”开始';
const GO_ON = '请到“商品图片”继续';
const STOPPED: Record<Exclude<ProgressStatus, 'working'>, Pick<ImageProgress, 'tag' | 'tone' | 'short'>> = {
  paused: { tag: '已暂停', tone: 'warning', short: '做图已暂停' },
  failed: { tag: '没有做完', tone: 'error', short: '图片没有做完' },
  uncertain: { tag: '结果未知', tone: 'warning', short: '有图片结果未知' },
  manual_review: { tag: '待验收', tone: 'warning', short: '图片待验收' },
};

/** Before the seller takes other images. */
export const PAID_IMAGES_STAY = '已经做好的图片都保留着。以后改回AI图片，没有变化的会沿用，不再付费。';

type Product = Pick<PlannedJob, 'preparation' | 'external_request_id'>;

/**
 * Whether this program makes the images. An order that nobody has taken yet is for whoever has started the product. But other
 * programs are told to leave planned images alone.
 */
export function areMadeHere(product: Product): boolean {
  const { producer, input } = imageOrder(product) ?? {};
  if (producer) return isChannelProducer(producer);
  const planned = input ? input.image_plan : plannedImages(product).images;
  return isStartedHere(product) || Boolean(planned?.length);
}

/**
 * Whether the product has had finished images from here. The next order takes over those that are still right, so it says
 * nothing of making them all.
 */
export function hasFinishedImages({ preparation }: Pick<Product, 'preparation'>): boolean {
  return Object.values(preparation.requests ?? {}).some(
    ({ module, producer, receipt_id }) =>
      module === 'images' && receipt_id !== undefined && producer !== null && isChannelProducer(producer),
  );
}

/** Whether somebody works on the images now. */
export function areBeingMade(product: Pick<Product, 'preparation'>): boolean {
  const { state, progress } = imageOrder(product) ?? {};
  return state === 'claimed' && (progress?.status ?? 'working') === 'working';
}

/** Why images aren't made any more. Some refusals of a key say more than that, and another key wouldn't help. */
export function stoppedText(reason: string): string {
  return userErrorText(withoutServiceCode(reason).replace(`${KEY_REFUSED}：`, ''));
}

/** Undefined when no images are ordered, or when they are delivered already. */
export function imageProgress(product: Product): ImageProgress | undefined {
  const order = imageOrder(product);
  if (!order || !isOpenOrder(order)) return undefined;
  const isHere = areMadeHere(product);
  const count = order.input?.image_plan?.length ?? product.preparation.image_layers?.plan.count ?? 0;
  if (order.state === 'pending' && isHere && hasFinishedImages(product))
    return {
      tag: '待处理',
      tone: 'warning',
      short: '图片待更新',
      needsSeller: true,
      text: '商品改过，图片要更新。没有变化的沿用，不再付费',
      advice: BEGIN_IMAGES,
    };
  if (order.state === 'pending' && isHere) {
    // The click that begins them orders them anew when the seller has planned others since.
    const { image_draft: draft } = product.preparation.operation_plan ?? {};
    const wanted = draft?.images.filter(image => !isWaiting(image)).length ?? count;
    return {
      tag: '待处理',
      tone: 'warning',
      short: '还没有开始做图',
      needsSeller: true,
      text: `还没有开始做图，共 ${wanted} 张图片`,
      advice: BEGIN_IMAGES,
    };
  }
  if (order.state === 'pending')
    return {
      tag: '等图片',
      tone: 'info',
      short: '等做图程序开始',
      needsSeller: false,
      text: `等做图程序开始，共 ${count} 张图片`,
    };
  const { status = 'working' } = order.progress ?? {};
  const evidence = sellerText(order.progress?.evidence ?? '');
  const making = `正在制作 ${count} 张图片`;
  if (status === 'working')
    return {
      tag: '制作中',
      tone: 'info',
      needsSeller: false,
      short: isHere && evidence.startsWith('正在') ? evidence : making,
      text: isHere ? `${evidence || making}，可以先去其他页面` : `做图程序${making}，做好后自动放进商品`,
    };
  const reason = stoppedText(evidence).replace(/。$/, '');
  if (!isHere) {
    const needsSeller = status === 'failed' || status === 'manual_review';
    return { ...STOPPED[status], needsSeller, text: `做图程序：${reason}` };
  }
  if (status === 'manual_review' && evidence !== IMAGES_FINISHED)
    return {
      tag: '待处理',
      tone: 'warning',
      short: '图片没有通过检查',
      needsSeller: true,
      text: `${reason}。请到“商品图片”处理`,
    };
  const text =
    (status === 'paused' && '做图已暂停，做好的图片都保留着') ||
    (status === 'uncertain' && '有图片的结果未知，可能已经扣费。请到“商品图片”核对') ||
    (status === 'manual_review' && `${reason}。请到“商品图片”验收`) ||
    reason;
  const canGoOn = status === 'paused' || status === 'failed';
  return { ...STOPPED[status], needsSeller: true, text, ...(canGoOn && { advice: GO_ON }) };
}
