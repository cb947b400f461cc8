/** The images of a product while the seller works on them. `image-plan-operations.ts` shows what can be done with them. */

export { type Planning, promote } from './apply-images.ts';
export { buildDraft, draftDigest } from './build-draft.ts';
export { withDraftImages, withoutImages } from './draft-images.ts';
export { reconcileDraft, unplannedImage } from './follow-product.ts';
export { type DraftRequest, isOutdated, operate } from './image-plan-operations.ts';
export { leftOutImages, orderableImages } from './orderable-images.ts';
export { markDraftStale } from './outdated-images.ts';
export { openDraftSources, resolveDraftSources, usablePhotos } from './photos-in-plan.ts';
export { ownPhotos } from './photos-of-one-image.ts';
export { currentValues } from './planned-values.ts';
export { imagePrompts } from './prompt-digests.ts';
export { withEdits } from './seller-edits.ts';
export { syncBundle } from './summary.ts';
export { validateDraft } from './validate.ts';
export { isFinished, waitingReason } from './waiting-images.ts';
