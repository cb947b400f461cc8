/*
 * Turns the end of an action into a status and its texts. A result or a cancellation is
 * classified, while a failure is worded for the user.
 */
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { type ActionResultClass, classifyActionResult } from '../action-result.ts';
import { redactSecrets, userErrorText } from '../error-text.ts';
import { failureText } from '../ui-report.ts';

export interface ActionOutcome extends ActionResultClass {
  /** The original message of the failure, when `text` is different. */
  rawError: string;
}

/** How an action has ended. */
export function actionOutcome(ended: {
  cancelled: boolean;
  result?: unknown;
  failure?: { error: unknown };
}): ActionOutcome {
  // The error comes wrapped in an object, so even a thrown undefined counts as a failure. A
  // failure also outweighs cancelled.
  if (!ended.failure)
    return { ...classifyActionResult(ended.cancelled ? { cancelled: true } : ended.result), rawError: '' };
  const message = failureText(ended.failure.error);
  const text = userErrorText(message);
  // Secrets are removed here because the banner shows this text too.
  const raw = redactSecrets(message);
  return {
    status: leavesDoubt(message) ? 'uncertain' : 'failed',
    text,
    rawError: raw === text ? '' : raw,
  };
}
