import type { MarketingAction, MarketingAnswers } from '../../contract/commands/marketing.ts';
import { invokeInBackground } from '../kit/command.ts';
import { READ_LIMIT, type TimeLimit } from '../kit/time-limit.ts';

/** The one command with several actions, typed by the action. All but a hand-over can simply be repeated. */
export function manage<A extends MarketingAction['action']>(
  request: Extract<MarketingAction, { action: A }>,
  limit: TimeLimit = READ_LIMIT,
): Promise<MarketingAnswers[A]> {
  const answer: Promise<unknown> = invokeInBackground('marketing.manage', request, limit);
  return answer as Promise<MarketingAnswers[A]>;
}
