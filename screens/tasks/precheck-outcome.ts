import type { PrecheckResult } from '../../contract/tasks.ts';
import { userErrorText } from '../kit/error-text.ts';
import type { Tone } from '../kit/state-colors.tsx';

interface PrecheckOutcome {
  text: string;
  tone: Tone;
}

/** What the check of a task has found. When it is in doubt, only the seller's approval is missing. */
export function precheckOutcome(result: PrecheckResult): PrecheckOutcome {
  const { ok, error, warnings, warnings_approved, requires_confirmation } = result;
  const doubted = requires_confirmation && !error;
  const parts = [ok ? '通过' : doubted ? '待确认' : '未通过', userErrorText(error)];
  if (ok && warnings_approved) parts.push('已确认');
  else if (warnings.length > 0 && (ok || requires_confirmation)) parts.push(`${warnings.length} 条提醒`);
  return { text: parts.filter(Boolean).join(' · '), tone: ok ? 'success' : doubted ? 'warning' : 'error' };
}
