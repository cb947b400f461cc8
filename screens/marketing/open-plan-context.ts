import { followedContext } from '../kit/followed-context.ts';
import type { OpenMarketingPlan } from './open-plan.ts';

/** The open marketing plan, for all parts of its page. */
export const [OpenPlanContext, useOpenPlan, useOpenPlanPart] = followedContext<OpenMarketingPlan>(
  'A part of the marketing page is outside its context.',
);

/** Whether nobody but the seller registers the activities. Undefined until that is known. */
export function useIsManual(): boolean | undefined {
  return useOpenPlanPart(({ capabilities }) => capabilities && !capabilities.browser_execution);
}
