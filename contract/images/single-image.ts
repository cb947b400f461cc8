import type { Draft, DraftForm } from '../listings/drafts.ts';
import { withoutForbidden } from '../products/forbidden-words.ts';
import { trimmed } from '../readiness/draft-parts.ts';

/** What a single image for a listing can show. With `video_ad`, it is a text for a short video. */
export type ImageScene =
  'white_bg_product' | 'scene_background' | 'marketing_poster' | 'sku_pattern' | 'video_ad';

/** What an image of the scene `sku_pattern` shows. */
export type PatternKind = 'pattern' | 'packaging' | 'logo' | 'texture';

/** The images among which a new one can be put. */
export type SingleImageCategory = 'main' | 'detail';

/** An order for one image, made from the first main image of a listing. */
export interface SingleImageOrder {
  /** The listing draft and its revision. */
  id: string;
  revision: number;
  scene: ImageScene;
  category?: SingleImageCategory;
  /** Only with the scene `sku_pattern`. */
  option?: PatternKind;
  /** The channel that the seller was shown. When it can't be used any more, the order is refused. */
  profile_id?: string;
  /**
   * The seller wants a new image although an earlier order has an unknown outcome or gave no usable image, and knows that
   * it may be charged twice, and that the earlier one is given up.
   */
  again?: boolean;
  /** Only brings the image of an earlier order. Nothing new is made. */
  query_only?: boolean;
}

/** The listing with its new image. */
export interface MadeImage extends Draft {
  /** The id of the new image. */
  ai_asset: string;
  ai_prompt: string;
  ai_scene: ImageScene;
}

/** A proposal for a short video. */
export interface VideoText {
  /** The id of the draft. */
  id: string;
  note: string;
  title: string;
  script: string;
}

/** The category of a new image, when the order names none. */
export function usualCategory(scene: ImageScene): SingleImageCategory {
  return scene === 'white_bg_product' || scene === 'scene_background' ? 'main' : 'detail';
}

/**
 * At the end of a simulated image's file name. The name goes with each copy of the image, so a listing can always tell that the
 * image isn't real.
 */
export const SIMULATED_IMAGE = '-模拟图片';

const MINUTE_MS = 60_000;

/** How long an image can take: 5 minutes in the service, and one each for its download and its way into the listing. */
export const SINGLE_IMAGE_LIMIT_MS = 7 * MINUTE_MS;

/** New images are made from the first main image. */
export const NO_MAIN_IMAGE = '请先添加一张主图';

/** The large text of a poster comes from the title. */
export const NO_HEADLINE = '海报上要写商品名称，请先写进标题';

/** Whether a title has nothing that a poster could show. It would be paid all the same. */
export function lacksHeadline(scene: ImageScene, { title }: DraftForm): boolean {
  return scene === 'marketing_poster' && !/[\p{L}\p{N}]/u.test(withoutForbidden(trimmed(title)));
}

// Parts of messages for orders that have failed. By them, the page knows what the seller can do.

/** Nobody knows whether the image was made. Only an order with `again` goes on from here. */
export const MAYBE_CHARGED = '可能已经扣费';
/** The image is paid, but isn't in the listing yet. The same order again fetches it and costs nothing. */
export const ALREADY_PAID = '已经付过费';
/** The same, but the service doesn't give it out now. An order with `again` makes another one in its place. */
export const NOT_GIVEN_OUT = '图片服务暂时没有给出';
/** The service has refused the key. With another one, the same order works. */
export const KEY_REFUSED = '密钥被拒绝';
/** The next two: the channel makes no more images for now, and has charged nothing. Another one can. */
export const QUOTA_USED_UP = '今天的额度已用完';
export const SERVICE_BUSY = '请核对余额或请求频率';
/** Nothing has left this computer: the same request can be sent later. */
export const OUT_OF_REACH = '连不上图片服务';
