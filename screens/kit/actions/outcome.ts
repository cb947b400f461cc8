import { leavesDoubt } from '../../../contract/phrases.ts';
import { type ActionResultClass, classifyActionResult } from '../action-result.ts';
import { classifyFeishuError, userErrorText } from '../error-text.ts';
import { failureText } from '../ui-report.ts';

export interface ActionOutcome extends ActionResultClass {
  rawError: string;
}

/** How an action ended, from what its work left behind. */
export function actionOutcome(ended: {
  cancelled: boolean;
  result?: unknown;
  failure?: { error: unknown };
}): ActionOutcome {
  if (!ended.failure)
    return { ...classifyActionResult(ended.cancelled ? { cancelled: true } : ended.result), rawError: '' };
  const message = failureText(ended.failure.error);
  return {
    status: leavesDoubt(message) ? 'uncertain' : 'failed',
    text: userErrorText(message),
    rawError: classifyFeishuError(message).raw,
  };
}
