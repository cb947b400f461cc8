import type { AssistantJob } from '../../../contract/assistant.ts';

/** The button with which the seller lets the assistant write; undefined when nothing can be written now. */
export function writeButton(job: AssistantJob): string | undefined {
  const { status, operations, context } = job;
  if (status === '写入中' || status === '已取消' || status === '已替代') return undefined;
  if (context.store_scope) {
    if (!context.retry_allowed || job.retry_started || job.recovery_result) return undefined;
    return operations.length > 0 ? '确认修改并重试当前店铺' : '重试当前店铺';
  }
  if (context.local_only || status === '已完成') return undefined;
  return status === '待写入' ? '确认以上明细并写入飞书' : '核对结果并继续未完成项';
}
