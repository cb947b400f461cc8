/*
 * Turns how a labelled draft action ended into the message that the seller reads. A returned value
 * may still mean that the steps stopped early, so it is inspected before success is reported, and
 * a check result gets its own wording. Thrown failures take a separate path, which keeps unknown
 * outcomes apart from real failures.
 */
import type { DraftCheck } from '../../../contract/listings/drafts.ts';
import { isRecord } from '../../../contract/payload.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { failureText } from '../../kit/ui-report.ts';
import type { BuilderStatusMessage } from './state.ts';

type Outcome = Omit<BuilderStatusMessage, 'id' | 'label'>;

export const SAVE_FORM = '保存填写内容';
export const CREATE_TASK = '创建上架任务';
export const JOIN_LIST = '加入上架列表';
export const PUBLISH = '确认发布';
export const KEEP_AS_TASK = '保存为待上架任务';

/** The messages of some actions that succeeded. All others say their label and 成功. */
const SUCCESS_TEXTS: Readonly<Record<string, string>> = {
  [SAVE_FORM]: '保存成功：填写内容已保存到本机。',
  [CREATE_TASK]: '上架任务已创建，可以加入上架列表。',
  [JOIN_LIST]: '已加入上架列表，尚未执行发布。',
  [PUBLISH]: '已交给上架任务，正在开始发布。',
  [KEEP_AS_TASK]: '已保存为待上架任务，还没有加入上架列表。以后可以在“商品填写”里选这个商品，继续上架。',
};

export function successOutcome(label: string, result: unknown): Outcome {
  // A declined result has no `ok`, so without this line it would fall through to the success text.
  if (isRecord(result) && result.declined) return { kind: 'warning', text: '已返回修改，未创建或发布任务。' };
  if (isRecord(result) && 'ok' in result) return checkOutcome(result as unknown as DraftCheck);
  return { kind: 'success', text: SUCCESS_TEXTS[label] ?? `${label}成功` };
}

/** Without an answer, nobody knows whether the action was done. Then it must not be called a failure. */
export function failureOutcome(label: string, failure: unknown): Outcome {
  const reason = failureText(failure);
  // `||` also replaces an empty text, so the message is never blank.
  const text = userErrorText(reason) || '操作没有完成，请稍后重试';
  return leavesDoubt(reason) ? { kind: 'warning', text } : { kind: 'error', text: `${label}失败：${text}` };
}

/** The message for the result of a formal check. */
export function checkOutcome(check: DraftCheck): Outcome {
  // Errors come before the approval: with two errors and an open confirmation, the brief says 还有 2
  // 处要处理.
  if (check.errors.length > 0) {
    const brief = `还有 ${check.errors.length} 处要处理`;
    return { kind: 'error', text: `填写检查失败：${check.errors.join('；')}`, brief };
  }
  // Tested before `ok`, because a declined approval sets this flag on a result whose `ok` stays as
  // it was.
  if (check.requires_confirmation) {
    return { kind: 'warning', text: '已返回修改：重复编码或低价预警还没有确认。' };
  }
  if (check.ok) {
    const { store_count, sku_count, image_count } = check;
    const text = `检查通过：${store_count} 家店铺、${sku_count} 个SKU、${image_count} 张图片，可以创建任务`;
    return { kind: 'success', text };
  }
  // Not ok, yet without any listed error: still reported as a failure.
  return { kind: 'error', text: '填写检查失败：请核对各项资料后重试' };
}
