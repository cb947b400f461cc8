/**
 * What a product's plan must be like, and how far it is. All functions are plain: they get the product as it is now and
 * change nothing.
 */
export { type AnchorInput, normalizeAnchorInput } from './anchor-input.ts';
export { autoTypeUnifiedImages } from './auto-type.ts';
export { blockingItems, readinessOf, refusalOf } from './blocking-items.ts';
export { productPlanCompletion } from './completion.ts';
export { copyInfo, factsDigest, isOutdated, SYSTEM_SOURCE } from './copy-info.ts';
export { copyValue } from './copy-value.ts';
export { executionReadiness, skuPlanPoint } from './execution-readiness.ts';
export {
  executionReadyPlan,
  PLAN_PROVENANCE,
  readExecutionReadyPlan,
  transitionExecutionReady,
} from './execution-ready-plan.ts';
export { imageReadiness } from './image-readiness.ts';
export { listingHandoffStatus } from './listing-handoff.ts';
export { p2Readiness } from './platform-readiness.ts';
export { blockingRuleHits, lawRuleWords, ruleHits, ruleWords } from './rule-hits.ts';
export { validateStandardHero } from './standard-hero.ts';
export {
  buildTypedDetailPlan,
  detailImageProjection,
  detailTypeOf,
  validateTypedDetailPlan,
} from './typed-details.ts';
export { validate } from './validate.ts';
