/** The images of a product while the seller works on them: planned, changed, kept in line with the product, handed over. */
export { buildDraft, draftDigest } from './build-draft.ts';
export { ownPhotos } from './image-photos.ts';
export { type DraftRequest, type DraftResult, operate } from './operate.ts';
export { type Planning, promote } from './promote.ts';
export { imagePrompts } from './prompts.ts';
export { reconcileDraft } from './reconcile.ts';
export { currentValues } from './references.ts';
export { projectSources, referencesForSlot, resolveDraftSources } from './sources.ts';
export { markDraftStale } from './stale.ts';
export { isFinished, isWaiting } from './states.ts';
export { withSummary } from './summary.ts';
export { validateDraft } from './validate.ts';
