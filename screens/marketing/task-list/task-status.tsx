import { userErrorText } from '../../kit/error-text.ts';
import { StatusTag, statusTone } from '../../kit/state-colors.tsx';
import { useIsManual } from '../open-plan-context.ts';
import { taskStatus } from '../task-news.ts';

/** How far a task is, or its part for a store or a product. */
export function TaskStatus({ status, message }: { status: string; message?: string }) {
  const shown = taskStatus(status, useIsManual());
  const text = [shown, message && userErrorText(message)].filter(Boolean).join('：');
  return <StatusTag kind={shown === status ? statusTone(status) : 'warning'} status={text} />;
}
