export { buildDetailPlan, type DetailDecision, type DetailPlanInput, textForDetail } from './plan.ts';
export { QUALITY_RULES, TITLES } from './types.ts';
export { type DetailContext, validateDetail } from './validate.ts';
