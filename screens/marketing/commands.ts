import type { MarketingAction, MarketingAnswers } from '../../contract/commands/marketing.ts';
import type { MarketingCheck, MarketingPlan, MarketingPlanForm } from '../../contract/marketing.ts';
import { REVISION_CONFLICT } from '../../contract/recognized-messages.ts';
import { invokeInBackground } from '../kit/command.ts';
import { keepEqual } from '../kit/keep-equal.ts';
import { READ_LIMIT, SAVE_LIMIT, type TimeLimit } from '../kit/time-limit.ts';
import { failureText } from '../kit/ui-report.ts';

/** The one command with several actions, typed by the action. All but a hand-over can simply be repeated. */
export function manage<A extends MarketingAction['action']>(
  request: Extract<MarketingAction, { action: A }>,
  limit: TimeLimit = READ_LIMIT,
): Promise<MarketingAnswers[A]> {
  const answer: Promise<unknown> = invokeInBackground('marketing.manage', request, limit);
  return answer as Promise<MarketingAnswers[A]>;
}

export function readPlan(id: string): Promise<MarketingPlan> {
  return invokeInBackground('marketing.get', { id }, READ_LIMIT);
}

/** Fails when the stored plan isn't this version any more: the seller wouldn't see what was checked. */
export async function readCheck({ id, revision }: MarketingPlan): Promise<MarketingCheck> {
  const check: Partial<MarketingCheck> = await invokeInBackground('marketing.check', { id }, READ_LIMIT);
  if ((await readPlan(id)).revision !== revision) throw new Error(REVISION_CONFLICT);
  // The seller's own program may not tell all of it.
  const { valid = false, complete = valid, errors = [], warnings = [], message = '', reason = '' } = check;
  return { valid, complete, errors, warnings, message, reason };
}

/** Answers the stored plan. `sent` was sent before without an answer, so it may have changed the stored plan. */
export async function storeForm(
  { id, revision }: MarketingPlan,
  form: MarketingPlanForm,
  sent: readonly MarketingPlanForm[],
): Promise<MarketingPlan> {
  try {
    return await invokeInBackground('marketing.save', { id, revision, form }, SAVE_LIMIT);
  } catch (failure) {
    if (!failureText(failure).includes(REVISION_CONFLICT)) throw failure;
    const stored = await readPlan(id);
    if (isSame(stored.form, form)) return stored;
    if (sent.some(earlier => isSame(stored.form, earlier))) return storeForm(stored, form, sent);
    throw failure;
  }
}

function isSame(one: MarketingPlanForm, other: MarketingPlanForm): boolean {
  return keepEqual(one, other) === one;
}
