import { SIDECAR_ENDED } from '../../../contract/phrases.ts';
import { type ActionResultClass, classifyActionResult } from '../action-result.ts';
import { classifyFeishuError, userErrorText } from '../error-text.ts';
import { failureText } from '../ui-report.ts';

/** Failures after which nobody knows whether the work was done. */
const IN_DOUBT = new RegExp(`未知|待核对|超时|timeout|timed out|${SIDECAR_ENDED}`, 'i');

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
    status: IN_DOUBT.test(message) ? 'uncertain' : 'failed',
    text: userErrorText(message),
    rawError: classifyFeishuError(message).raw,
  };
}
