/**
 * What a product's plan must be like, and how far it is. All functions are plain: they get the product as it is now and
 * change nothing.
 */

export { blockingItems, readinessOf, refusalOf } from './blocking-items.ts';
export { productPlanCompletion } from './completion.ts';
export { executionReadiness, skuPlanPoint } from './execution-readiness.ts';
export { blockingRuleHits, lawRuleWords, ruleHits, ruleWords } from './find-forbidden-words.ts';
export { autoTypeUnifiedImages } from './images/drawn-by-templates.ts';
export { imageReadiness } from './images/readiness.ts';
export { validateStandardHero } from './images/standard-hero.ts';
export {
  buildTypedDetailPlan,
  detailImageProjection,
  detailTypeOf,
  validateTypedDetailPlan,
} from './images/typed-details.ts';
export { hasPlannedTexts, listingHandoffStatus } from './listing-handoff.ts';
export { p2Readiness } from './platform-readiness.ts';
export { normalizeAnchorInput } from './stated-photo-roles.ts';
export { copyValue } from './text-format.ts';
export { copyInfo, factsDigest, isOutdated, SYSTEM_SOURCE } from './text-readiness.ts';
export { checkSellingPoints, validate } from './validate.ts';
export {
  executionReadyPlan,
  PLAN_PROVENANCE,
  readExecutionReadyPlan,
  transitionExecutionReady,
} from './version-states.ts';
