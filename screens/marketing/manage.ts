import type { MarketingAction, MarketingAnswers } from '../../contract/commands/marketing.ts';
import { invokeInBackground } from '../kit/command.ts';
import type { TimeLimit } from '../kit/time-limit.ts';

/** The one command with several actions, typed by the action. */
export function manage<A extends MarketingAction['action']>(
  request: Extract<MarketingAction, { action: A }>,
  limit?: TimeLimit,
): Promise<MarketingAnswers[A]> {
  const answer: Promise<unknown> = invokeInBackground('marketing.manage', request, limit);
  return answer as Promise<MarketingAnswers[A]>;
}
