import type { ImagePromptAction, ImagePromptAnswers } from '../../contract/image-briefs.ts';
import { invokeInBackground } from '../kit/command.ts';
import type { TimeLimit } from '../kit/time-limit.ts';

type Action = ImagePromptAction['action'];
type RequestOf<A extends Action, Request = ImagePromptAction> = Request extends { action: Action }
  ? A extends Request['action']
    ? Omit<Request, 'action'> & { action: A }
    : never
  : never;

/** The one command with several actions, typed by the action. All of them can simply be repeated. */
export function instruct<A extends Action>(
  request: RequestOf<A>,
  limit: TimeLimit,
): Promise<ImagePromptAnswers[A]> {
  const answer: Promise<unknown> = invokeInBackground(
    'sop.image_prompt',
    request as ImagePromptAction,
    limit,
  );
  return answer as Promise<ImagePromptAnswers[A]>;
}
