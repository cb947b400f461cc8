import type { ProductView } from '../../../../contract/products/listing-jobs.ts';
import type { AdoptedImageProfile } from '../../../../contract/products/plan.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { changed } from '../../changes.ts';
import { listPhotos, wantsPhotos } from '../../photos-in-listing.ts';
import { viewProduct } from '../../product-view.ts';
import { type ActionStep, nextStep, type Services, type Work } from '../../work.ts';
import { prepareModules } from '../after-adoption/index.ts';
import { fillDraft } from '../fill-draft.ts';
import { freezePlan, type VersionKind } from './adopted-version.ts';
import {
  areImagesCurrent,
  areImagesFinished,
  areImagesPossible,
  areRulesMet,
  areSkusCurrent,
  areSpecNamesAllowed,
  areTextsComplete,
  areWordsConfirmed,
  isEnoughForListing,
  isStyleCurrent,
  isWholePlanReady,
} from './adoption-obstacles.ts';
import { reviewedAgain } from './changed-since-adoption.ts';
import { chosenChannel, earlierChannel } from './image-channel.ts';
import { takeOverPhotos } from './photos.ts';
import { type Adoption, openAdoption, type Request, readRequest, shownRecord } from './plan-to-adopt.ts';

interface Kind {
  fits(request: Request): boolean;
  /** Each of them refuses what is wrong. */
  checks: ((adoption: Adoption) => void | Promise<void>)[];
  /** Whether the plan's texts go into the draft. */
  fills_draft: boolean;
  version: VersionKind | 'unchanged';
  /** The image channel that the version is bound to. */
  channel?(adoption: Adoption): Promise<AdoptedImageProfile | undefined>;
  /** What follows when the request doesn't put it off. */
  next: 'preparation' | 'nothing';
}

/** What an adoption can be. A request is of the first kind that it fits. None is possible without SKUs. */
const KINDS: Kind[] = [
  // Only the images, so that they can be made before the listing's texts are settled.
  {
    fits: ({ image_only }) => image_only,
    checks: [areImagesCurrent, areImagesFinished, isStyleCurrent, areImagesPossible, areWordsConfirmed],
    fills_draft: false,
    version: 'image_only',
    channel: chosenChannel,
    next: 'nothing',
  },
  // Again, when nothing else was decided since: only what the seller has said about the photos may be taken over.
  {
    fits: ({ is_adopted, has_images_only }) => is_adopted && !has_images_only,
    checks: [areImagesCurrent],
    fills_draft: false,
    version: 'unchanged',
    next: 'preparation',
  },
  // For a listing that the seller completes by hand.
  {
    fits: ({ listing_draft }) => listing_draft,
    checks: [isStyleCurrent, areTextsComplete, isEnoughForListing, areSpecNamesAllowed, areWordsConfirmed],
    fills_draft: true,
    version: 'listing_draft',
    channel: earlierChannel,
    next: 'nothing',
  },
  // The rest of a plan whose images were adopted before.
  {
    fits: ({ has_images_only }) => has_images_only,
    checks: [areImagesCurrent, areTextsComplete, areSpecNamesAllowed, areWordsConfirmed],
    fills_draft: true,
    version: 'plan_only',
    channel: earlierChannel,
    next: 'preparation',
  },
  // Without stores.
  {
    fits: ({ plan_only }) => plan_only,
    checks: [
      areImagesCurrent,
      isStyleCurrent,
      areImagesPossible,
      areTextsComplete,
      areSpecNamesAllowed,
      areWordsConfirmed,
    ],
    fills_draft: true,
    version: 'plan_only',
    channel: chosenChannel,
    next: 'nothing',
  },
  // Everything, up to what happens with the finished listing.
  {
    fits: ({ has_policy }) => has_policy,
    checks: [areImagesCurrent, isStyleCurrent, isWholePlanReady, areSkusCurrent, areWordsConfirmed],
    fills_draft: true,
    version: 'full',
    channel: chosenChannel,
    next: 'preparation',
  },
  // The seller goes on with the finished listing by hand.
  {
    fits: () => true,
    checks: [
      areImagesCurrent,
      isStyleCurrent,
      areRulesMet,
      areSkusCurrent,
      areSpecNamesAllowed,
      areWordsConfirmed,
    ],
    fills_draft: true,
    version: 'none',
    next: 'preparation',
  },
];

export const adoptShownPlan: ActionStep<'plan_adopt'> = (work, services) => adoptPlan(work, services);

/**
 * Makes the plan under review the one that production and the listing follow. With `image_only`, these are its images
 * alone. A refused adoption stores nothing but the results of its checks.
 */
export async function adoptPlan(
  work: Work,
  services: Services,
  { image_only = false }: { image_only?: boolean } = {},
): Promise<ProductView> {
  const shown = shownRecord(work);
  if (work.draft.form.skus.length === 0) throw refuse('还没有SKU，请先添加SKU，再采用方案');
  const again = image_only ? undefined : reviewedAgain(work, shown);
  const record = again ?? shown;
  const request = readRequest(work, record, image_only);
  const kind = KINDS.find(({ fits }) => fits(request)) as Kind;
  // Refused, the plan stays the adopted one.
  const checked: Work = again ? { ...work, persist: async () => {} } : work;
  const adoption = openAdoption(checked, services, record, kind.fills_draft);
  for (const check of kind.checks) await check(adoption);
  adoption.work = work;

  let { draft } = work;
  if (kind.version === 'unchanged') await takeOverPhotos(adoption);
  else {
    const image_profile = await kind.channel?.(adoption);
    if (kind.fills_draft) {
      const isWanted = wantsPhotos(adoption.plan);
      const listed = isWanted === undefined ? draft : await listPhotos(services, work.job, draft, isWanted);
      draft = await fillDraft({ ...adoption, work: { ...work, draft: listed } });
    }
    freezePlan(adoption, draft, kind.version, image_profile);
    await changed(work, draft);
  }
  if (kind.next === 'nothing' || request.is_put_off) return viewProduct(services, work.job, draft);
  return nextStep(work, services, prepareModules, {});
}
