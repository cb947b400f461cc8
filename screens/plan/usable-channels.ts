import { useEffect, useSyncExternalStore } from 'react';
import { BUILTIN_IMAGE_PROFILE, type ImageChannel } from '../../contract/images/channels.ts';
import { areAllDrawn, areOnlyPartsPainted } from '../../contract/images/drawn-images.ts';
import { plannedImages } from '../../contract/images/plan-draft.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { followedState } from '../kit/followed-state.ts';
import { type ImageService, ownImageProfiles, usableImageProfiles } from '../kit/image-channels.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';
import type { PlannedJob } from './open-product/index.ts';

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

export const channels = followedState<Record<'forSuites' | 'forParts', ImageChannels>>({
  forSuites: {},
  forParts: {},
});

export type Product = Pick<PlannedJob, 'preparation' | 'external_request_id'>;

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
