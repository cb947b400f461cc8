import { REVISION_CONFLICT } from '../../../contract/recognized-messages.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { failureText } from '../../kit/ui-report.ts';
import type { Outcome } from './state.ts';

export const STOPPED: Outcome = { kind: 'success', text: '已停止，商品资料都保留着。' };

/** How a failed action ended. `work` is what ran, when it took long. After a conflict, the product was read again. */
export function failureOutcome(failure: unknown, work?: string): Outcome {
  const reason = failureText(failure);
  if (reason.includes(REVISION_CONFLICT))
    return { kind: 'error', text: '资料在别处有改动，已读取最新内容，请再试一次' };
  const text = userErrorText(failure);
  if (leavesDoubt(reason)) return { kind: 'warning', text };
  // Long work is shown apart from its button.
  return { kind: 'error', text: work ? `${work.replace('正在', '')}没有成功：${text}` : text };
}
