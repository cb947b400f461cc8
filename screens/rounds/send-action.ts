/*
 * Sends an action on rounds through the command `tasks.multi_link`; the cast ties the answer's
 * type to the action, but checks nothing at run time.
 */
import type { RoundAction, RoundAnswer, RoundContent } from '../../contract/rounds/actions.ts';
import { invokeInBackground } from '../kit/command.ts';
import type { TimeLimit } from '../kit/time-limit.ts';

export function sendAction<A extends RoundAction>(
  action: A,
  content: RoundContent<A>,
  limit: TimeLimit,
): Promise<RoundAnswer<A>> {
  return invokeInBackground('tasks.multi_link', { action, ...content }, limit) as Promise<RoundAnswer<A>>;
}
