import { UI_ERROR_LIMITS, type UiErrorRecord } from '../contract/app.ts';
import { maskSecrets } from '../contract/mask-secrets.ts';
import { refuse } from '../platform/refusal.ts';

/** The log line for an error that the page reports. Only the known fields are taken, up to their longest length. */
export function formatUIError(record: unknown): string {
  if (typeof record !== 'object' || record === null || Array.isArray(record)) {
    throw refuse('界面错误记录没有内容');
  }
  const report: Partial<Record<keyof UiErrorRecord, unknown>> = record;
  const fields = Object.entries(UI_ERROR_LIMITS).map(([field, longest]) => {
    const text = report[field as keyof UiErrorRecord] ?? '';
    if (typeof text !== 'string' || text.length > longest) throw refuse('界面错误记录无效');
    return [field, maskSecrets(text)];
  });
  return `ui-error ${JSON.stringify(Object.fromEntries(fields))}`;
}
