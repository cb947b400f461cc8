import type { ImagePromptAction, ImagePromptAnswers } from '../../contract/images/image-prompt-form.ts';
import { invokeInBackground } from '../kit/command.ts';
import type { TimeLimit } from '../kit/time-limit.ts';

/** The one command with several actions, typed by the action. All of them can simply be repeated. */
export function instruct<A extends ImagePromptAction['action']>(
  request: ImagePromptAction & { action: A },
  limit: TimeLimit,
): Promise<ImagePromptAnswers[A]> {
  const answer: Promise<unknown> = invokeInBackground('sop.image_prompt', request, limit);
  return answer as Promise<ImagePromptAnswers[A]>;
}
