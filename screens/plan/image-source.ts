import { useSyncExternalStore } from 'react';
import type { ImageChannel } from '../../contract/image-profiles.ts';
import type { ExecutionPolicy } from '../../contract/product-plan.ts';
import { invokeInBackground } from '../kit/command.ts';
import { followedState } from '../kit/followed-state.ts';
import { usableImageProfiles } from '../kit/image-profiles.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';
import type { PlannedJob } from './open-product/index.ts';

/**
 * Where the images of a product's listing come from: its own photos, images that are made as the plan says, or images that
 * the seller adds to the listing by hand.
 */
export type ImageSource = 'photos' | 'made' | 'added';

/** The seller has started these products in the window. All others were started by a local program. */
const STARTED_HERE = /^product-(?:entry|plan)-/;

/** The image channels that can make a plan's images. Undefined until it was found out. */
const channels = followedState<{ usable?: ImageChannel[] }>({});

type Product = Pick<PlannedJob, 'preparation' | 'external_request_id'>;

/**
 * What the seller has chosen, else the usual source: photos as long as no channel can make images. Products of a local
 * program order their images, and so does a plan that was adopted like that.
 */
export function imageSource({ preparation, external_request_id }: Product): ImageSource {
  const { state, adopted, proposed } = preparation.operation_plan ?? {};
  const isAdopted = state === '已采用方案';
  const { ai_image_generation: ai, uses_photos } =
    ((isAdopted ? adopted : proposed) ?? adopted)?.execution_policy ?? ({} as ExecutionPolicy);
  if (uses_photos !== undefined) return uses_photos ? 'photos' : 'made';
  if (ai === false) return 'added';
  if (ai || isAdopted || !STARTED_HERE.test(external_request_id)) return 'made';
  return channels.state().usable?.length ? 'made' : 'photos';
}

/** The plan's policy for images from there. */
export function policyFor(source: ImageSource, policy: ExecutionPolicy): ExecutionPolicy {
  const { ai_image_generation: ai, image_profile_id, uses_photos: _, ...others } = policy;
  if (source === 'added') return { ...others, ai_image_generation: false };
  if (source === 'photos') return { ...others, ai_image_generation: false, uses_photos: true };
  return { ...others, ...(ai && { ai_image_generation: ai, image_profile_id }), uses_photos: false };
}

/** Reads them again. A failure says why nobody can make images now. */
export async function readImageChannels(id: string): Promise<ImageChannel[]> {
  try {
    const [profiles] = await Promise.all([
      invokeInBackground('sop.image_profiles', {}, READ_LIMIT),
      invokeInBackground('sop.image_status', { id }, READ_LIMIT),
    ]);
    const usable = usableImageProfiles(profiles).filter(({ enabled }) => enabled !== false);
    channels.change({ usable });
    return usable;
  } catch (failure) {
    channels.change({ usable: [] });
    throw failure;
  }
}

/** Draws a page again when the usual source changes. */
export function useImageChannels(): ImageChannel[] | undefined {
  return useSyncExternalStore(channels.subscribe, channels.state).usable;
}
