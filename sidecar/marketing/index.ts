/*
 * Joins the marketing commands in one table from command name to handler. The plan commands come
 * ready from plansCommands, while templates and tasks share marketing.manage, where the action in
 * the request picks the function.
 */
import type { MarketingAction, MarketingAnswers } from '../../contract/commands/marketing.ts';
import { requiredText } from '../../contract/payload.ts';
import { unknownCommand } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { readCatalog } from './catalog.ts';
import { checkForm } from './check.ts';
import { findPlan, plansCommands } from './plans.ts';
import { dispatchPlan, executor, readMarketingTasks } from './tasks.ts';
import { planFromTemplate, readTemplates, saveTemplate } from './templates.ts';

export { prepareMarketing } from './tasks.ts';

/**
 * marketing.check takes an id and reads the saved plan, so changes that aren't saved yet don't
 * count in its answer.
 */
export const marketingCommands = {
  ...plansCommands,
  'marketing.check': (request, sidecar) =>
    checkForm(findPlan(sidecar.records, requiredText(request, 'id')).form, sidecar),
  'marketing.catalog': readCatalog,
  'marketing.manage': manage,
} satisfies Answers;

function manage(request: MarketingAction, sidecar: Sidecar): MarketingAnswers[keyof MarketingAnswers] {
  const { records } = sidecar;
  switch (request.action) {
    case 'capabilities': {
      // Both flags have one source, the executor in the script. Without it a dispatched plan waits
      // for the seller.
      const isEnabled = executor(sidecar) !== undefined;
      return { browser_execution: isEnabled, executor_enabled: isEnabled };
    }
    case 'template_list':
      return readTemplates(records);
    case 'template_use':
      return planFromTemplate(requiredText(request, 'id'), records);
    case 'template_save':
      return saveTemplate(requiredText(request, 'id'), records);
    case 'task_list':
      return readMarketingTasks(records);
    case 'dispatch':
      return dispatchPlan(request, sidecar);
    // An action that isn't listed here is refused like an unknown command.
    default:
      throw unknownCommand('marketing.manage');
  }
}
