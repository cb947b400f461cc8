import {
  type MadeImage,
  type SingleImageOrder,
  usualCategory,
  type VideoText,
} from '../../../contract/images/single-image.ts';
import { requiredText } from '../../../contract/payload.ts';
import { messageOf } from '../../../platform/failure.ts';
import { refuse } from '../../../platform/refusal.ts';
import { createRepeats } from '../../../platform/simultaneous-requests.ts';
import type { ImagePlace } from '../../channels/index.ts';
import type { ImageProduction } from '../multi-link-image-provider/order-types.ts';
import { ProviderError } from '../provider-error.ts';
import { addToListing, imageFrom } from './image-into-listing.ts';
import { newRequest, type RequestSources } from './new-request.ts';
import { keyOf, type OpenOrder, openOrders, type Wish } from './open-orders.ts';
import { inDoubt, KEPT_MS, notGivenOut, notThereYet, requireConsent } from './paid-but-missing.ts';

export interface SingleImageOptions extends ImagePlace, RequestSources {
  provider: ImageProduction;
}

/** Makes single images for listings: one click, one payment, one image in the listing. */
export interface SingleImages {
  generate(order: SingleImageOrder): Promise<MadeImage | VideoText>;
  /**
   * Brings images that were paid before the program ended into their listings. Sends nothing new. Fails with the reasons
   * when some aren't there then. The seller reads them with the next order for the same image.
   */
  finishPaid(): Promise<void>;
  /** The number of images under way. */
  underWay(): number;
  /** When the program ends: orders nothing more, and settles when no image is under way. */
  close(): Promise<void>;
}

export function create(options: SingleImageOptions): SingleImages {
  const { state, invoke, provider } = options;
  const orders = openOrders(state);
  const once = createRepeats();
  const underWay = new Set<Promise<unknown>>();
  const closing = new AbortController();

  async function generate(order: SingleImageOrder): Promise<MadeImage | VideoText> {
    if (order.scene === 'video_ad') return invoke('builder.ai_video', order);
    const wish = wishOf(order);
    const made = await work(wish, () => make(order, wish));
    // Without an image, it has joined `finishPaid`, and that had nothing to bring.
    return made ?? generate(order);
  }

  /** The same wish is worked on once at a time. */
  function work(wish: Wish, bring: () => Promise<MadeImage | undefined>): Promise<MadeImage | undefined> {
    const made = once(keyOf(wish), bring);
    underWay.add(made);
    return made.finally(() => underWay.delete(made));
  }

  async function make(order: SingleImageOrder, wish: Wish): Promise<MadeImage> {
    const earlier = await orders.find(wish);
    const paid = earlier && (await finish(earlier).catch(reason => requireConsent(reason, order)));
    if (paid) return paid;
    if (order.query_only) throw refuse('没有正在制作的图片');
    const request = await newRequest(order, wish, options, earlier?.request.request_id);
    if (closing.signal.aborted) throw refuse('软件正在退出，没有生成图片');
    const open = { ...wish, ordered_at: Date.now(), request };
    await orders.store(open);
    return complete(open);
  }

  /** Brings the image of an earlier order. Undefined when that order has cost nothing. */
  async function finish(order: OpenOrder): Promise<MadeImage | undefined> {
    const { state } = await provider.outcome(order.request.request_id);
    if (state === 'unknown') throw inDoubt();
    const request = { ...order.request, query_only: true };
    if (state === 'answered') return complete({ ...order, request });
    await orders.remove(order);
  }

  async function complete(order: OpenOrder): Promise<MadeImage> {
    const { id, scene, category, request } = order;
    const { path } = await provider.generate(request).catch(error => explain(order, error));
    const image = { id, path, category };
    const listing = await addToListing(invoke, image, closing.signal).catch(error => {
      throw notThereYet(error);
    });
    await orders.remove(order);
    if (!listing) throw refuse(`商品已经提交或删除，图片不能再放进去。做好的图片在 ${path}`);
    const ai_asset = imageFrom(path, listing)?.id ?? '';
    return { ...listing, ai_asset, ai_prompt: request.prompt ?? '', ai_scene: scene };
  }

  /** Forgets an order that has cost nothing, and tells the seller whether this one has. */
  async function explain(order: OpenOrder, error: unknown): Promise<never> {
    const { code } = error instanceof ProviderError ? error : {};
    if (code === 'PROVIDER_OUTCOME_UNKNOWN' || code === 'PROVIDER_RESULT_UNKNOWN') throw inDoubt(error);
    const { state } = await provider.outcome(order.request.request_id);
    if (state === 'unknown') throw inDoubt(error);
    if (state === 'answered') {
      if (Date.now() > order.ordered_at + KEPT_MS) throw inDoubt(error);
      throw code === 'PROVIDER_IMAGE_MISSING' ? notGivenOut(error) : notThereYet(error);
    }
    await orders.remove(order);
    throw error;
  }

  return {
    generate,
    async finishPaid() {
      const failures: string[] = [];
      // One after the other: the seller is starting to work.
      for (const order of await orders.list()) {
        if (closing.signal.aborted) break;
        await work(order, () => finish(order)).catch(error => failures.push(messageOf(error)));
      }
      if (failures.length > 0) throw refuse(failures.join('\n'));
    },
    underWay: () => underWay.size,
    async close() {
      closing.abort();
      await Promise.allSettled(underWay);
    },
  };
}

function wishOf(order: SingleImageOrder): Wish {
  const { scene, option, category = usualCategory(scene) } = order;
  if (category !== 'main' && category !== 'detail') throw refuse('新图片只能放进主图或详情图');
  return { id: requiredText(order, 'id'), scene, option, category };
}
