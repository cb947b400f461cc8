/** The images of a product while the seller works on them: planned, changed, kept in line with the product, handed over. */
export { bindSlots, buildDraft, type DraftPlan, draftDigest } from './build-draft.ts';
export { syncBundle } from './bundle.ts';
export { businessCountContract, deliveredContract } from './count-contract.ts';
export { generateDraft } from './layout-v1.ts';
export { type DraftRequest, type DraftResult, operate } from './operate.ts';
export { type Planning, promote } from './promote.ts';
export { attachPromptBundles, imagePrompts } from './prompts.ts';
export { reconcileDraft } from './reconcile.ts';
export { bindContent, currentValues, skuDisplay, sourceValue } from './references.ts';
export {
  projectSources,
  referencesForSlot,
  resolveDraftSources,
  sourcesSnapshot,
} from './sources.ts';
export { markDraftStale } from './stale.ts';
export { noStyles, syncStyleDomains } from './styles.ts';
export { currentPlan } from './suite.ts';
export { validateDraft } from './validate.ts';
