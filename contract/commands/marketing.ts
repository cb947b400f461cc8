import type {
  ListedMarketingPlan,
  MarketingCapabilities,
  MarketingCatalog,
  MarketingCheck,
  MarketingPlan,
  MarketingPlanForm,
  MarketingTask,
  MarketingTemplate,
} from '../marketing.ts';
import { type Nothing, page } from './declare.ts';

export type MarketingAction =
  | { action: 'capabilities' }
  | { action: 'template_list' }
  | { action: 'task_list' }
  /** Makes a plan from a template. */
  | { action: 'template_use'; id: string }
  /** Makes a template from a plan. */
  | { action: 'template_save'; id: string }
  /**
   * Hands a plan over, and answers as soon as it has a task. The same version a second time answers the task of the first. It
   * starts anew only when `mayStartAgain`.
   */
  | { action: 'dispatch'; id: string; revision: number };

/** What each action answers. */
export interface MarketingAnswers {
  capabilities: MarketingCapabilities;
  template_list: readonly MarketingTemplate[];
  task_list: readonly MarketingTask[];
  template_use: MarketingPlan;
  template_save: null;
  dispatch: MarketingTask;
}

/** Marketing plans and their tasks. All lists begin with the newest. */
export const marketingCommands = {
  'marketing.manage': page.toSidecar<MarketingAction, MarketingAnswers[keyof MarketingAnswers]>(),
  'marketing.list': page.toSidecar<Nothing, readonly ListedMarketingPlan[]>(),
  'marketing.get': page.toSidecar<{ id: string }, MarketingPlan>(),
  /** Answers the same plan again until somebody has changed it: the first answer can be lost. */
  'marketing.create': page.toSidecar<Nothing, MarketingPlan>(),
  /** Refuses with `REVISION_CONFLICT` when the plan has changed since that revision. */
  'marketing.save': page.toSidecar<
    { id: string; revision: number; form: MarketingPlanForm },
    MarketingPlan
  >(),
  'marketing.check': page.toSidecar<{ id: string }, MarketingCheck>(),
  'marketing.catalog': page.toSidecar<{ store_id: string }, MarketingCatalog>(),
};
