export { buildDetailPlan, type DetailPlanInput, textForDetail } from './plan.ts';
export { QUALITY_RULES } from './quality-rules.ts';
export { type DetailContext, validateDetail } from './validate.ts';
