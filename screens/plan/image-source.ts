import { useEffect, useSyncExternalStore } from 'react';
import { BUILTIN_IMAGE_PROFILE, type ImageChannel } from '../../contract/images/channels.ts';
import { areAllDrawn, areOnlyPartsPainted } from '../../contract/images/drawn-images.ts';
import { plannedImages } from '../../contract/images/planned-images.ts';
import type { ProductionRequest } from '../../contract/products/orders.ts';
import type { ExecutionPolicy } from '../../contract/products/plan.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { followedState } from '../kit/followed-state.ts';
import { type ImageService, ownImageProfiles, usableImageProfiles } from '../kit/image-channels.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';
import type { PlannedJob } from './open-product/index.ts';

/**
 * Where the images of a product's listing come from: its own photos, images that are made as the plan says, or images that
 * the seller adds to the listing by hand.
 */
export type ImageSource = 'photos' | 'made' | 'added';

/** The seller has started these products in the window. All others were started by a local program. */
const STARTED_HERE = /^product-(?:entry|plan)-/;

/** What is known about the image channels for the images of a product. */
export interface ImageChannels {
  /** Those that can make them. Undefined until they were read. */
  usable?: ImageChannel[];
  /** Why none of them can, for the seller. */
  lack?: string;
  /** Why they could not be read. Those that were read before are still shown. */
  failure?: string;
}

/** The only service that can make all images of a plan as a whole. The others paint parts of images that are drawn here. */
const SUITE_SERVICE: ImageService = 'ark_seedream_5_flash';

const channels = followedState<Record<'forSuites' | 'forParts', ImageChannels>>({
  forSuites: {},
  forParts: {},
});

type Product = Pick<PlannedJob, 'preparation' | 'external_request_id'>;

export function isStartedHere({ external_request_id }: Pick<Product, 'external_request_id'>): boolean {
  return STARTED_HERE.test(external_request_id);
}

/**
 * What the seller has chosen, else the usual source: photos as long as no channel can make images. Products of a local
 * program order their images, and so does one whose plan was adopted like that: a newer plan doesn't change it.
 */
export function imageSource(product: Product): ImageSource {
  const { state, adopted, proposed } = product.preparation.operation_plan ?? {};
  const shown = state === '已采用方案' ? adopted : proposed;
  const { ai_image_generation: ai, uses_photos }: ExecutionPolicy =
    shown?.execution_policy ?? adopted?.execution_policy ?? {};
  if (uses_photos !== undefined) return uses_photos ? 'photos' : 'made';
  if (ai === false) return 'added';
  if (ai || adopted || !isStartedHere(product)) return 'made';
  return channels.state().forSuites.usable?.length ? 'made' : 'photos';
}

/** The plan's policy for images from there. */
export function policyFor(source: ImageSource, policy: ExecutionPolicy): ExecutionPolicy {
  const { ai_image_generation: ai, image_profile_id, uses_photos: _, ...others } = policy;
  if (source === 'added') return { ...others, ai_image_generation: false };
  if (source === 'photos') return { ...others, ai_image_generation: false, uses_photos: true };
  return { ...others, ...(ai && { ai_image_generation: ai, image_profile_id }), uses_photos: false };
}

/** The order for the images of the adopted plan. */
export function imageOrder({ preparation }: Pick<Product, 'preparation'>): ProductionRequest | undefined {
  const { operation_plan: plan, requests = {} } = preparation;
  return requests[plan?.image_request_id ?? ''];
}

/** Who makes the images when the seller chooses nobody. Those that templates draw need no key, so the program's own channel will do. */
export function usualChannel(
  product: Pick<Product, 'preparation'>,
  { usable = [] }: ImageChannels,
): Pick<ImageChannel, 'id'> | undefined {
  return areAllDrawn(plannedImages(product)) ? { id: BUILTIN_IMAGE_PROFILE } : usable[0];
}

/** Reads them again. Nothing here throws. */
export async function readImageChannels(): Promise<void> {
  try {
    const own = ownImageProfiles(await invokeInBackground('sop.image_profiles', {}, READ_LIMIT));
    const ofService = own.filter(({ protocol }) => protocol === SUITE_SERVICE);
    const lack = own.length === 0 ? '还没有图片渠道' : '现有渠道做不了整套图片';
    channels.change({ forSuites: usableOf(ofService, lack), forParts: usableOf(own, lack) });
  } catch (error) {
    const failure = userErrorText(error);
    const { forSuites, forParts } = channels.state();
    channels.change({ forSuites: { ...forSuites, failure }, forParts: { ...forParts, failure } });
  }
}

/** `lack` is what the seller reads when there are none at all. */
function usableOf(suited: ImageChannel[], lack: string): ImageChannels {
  const withKey = usableImageProfiles(suited);
  const usable = withKey.filter(({ enabled }) => enabled !== false);
  if (usable.length > 0) return { usable };
  return {
    usable,
    lack: (suited.length === 0 && lack) || (withKey.length === 0 && '图片渠道还没有密钥') || '图片渠道已停用',
  };
}

/**
 * Reads the channels for a page that is opened, and draws it again when the usual source changes. Without a product, they are
 * those that can make whole images.
 */
export function useImageChannels(product?: Pick<Product, 'preparation'> | null): ImageChannels {
  useEffect(() => void readImageChannels(), []);
  const { forSuites, forParts } = useSyncExternalStore(channels.subscribe, channels.state);
  return product && areOnlyPartsPainted(plannedImages(product)) ? forParts : forSuites;
}
