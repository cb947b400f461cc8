import { ReloadOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { ActionButton } from '../actions/index.ts';
import { readErrorText } from '../error-text.ts';
import { EmptyState } from './empty-and-loading.tsx';

/** Shown instead of the content when nothing passes the filter. */
export function NoMatchState({ title, resetFilter }: { title: string; resetFilter(): void }) {
  return <EmptyState title={title} actions={<ActionButton onClick={resetFilter}>重置筛选</ActionButton>} />;
}

interface FailedProps {
  /** What could not be read. */
  title: string;
  reason: string;
  /** Reads again. A returned promise keeps the button busy until it settles. */
  retry(): unknown;
  /** What the button says when it doesn't just read again. */
  retryText?: string;
}

/** Shown instead of the content when it could not be read. */
export function FailedState({ title, reason, retry, retryText = '重新读取' }: FailedProps) {
  return (
    <EmptyState
      title={title}
      text={readErrorText(reason, retryText)}
      actions={
        <ActionButton icon={<ReloadOutlined />} onClick={() => retry()}>
          {retryText}
        </ActionButton>
      }
    />
  );
}

interface FailedNoticeProps extends Omit<FailedProps, 'reason'> {
  reason?: string;
  /** It is being read again. Only necessary when `retry` returns no promise. */
  reading?: boolean;
  /** It stands beside the fields that it explains, and not at the lower edge of the window. */
  inForm?: boolean;
}

/** Shown below the content when a later read has failed. The content is then old or incomplete. */
export function FailedNotice({
  title,
  reason,
  retry,
  retryText = '重新读取',
  reading,
  inForm,
}: FailedNoticeProps) {
  return (
    <Alert
      className={inForm ? 'alert-line' : 'alert-line notice-below'}
      type="warning"
      showIcon
      title={title}
      description={reason && readErrorText(reason, retryText)}
      action={
        <ActionButton size="small" icon={<ReloadOutlined />} loading={reading} onClick={() => retry()}>
          {retryText}
        </ActionButton>
      }
    />
  );
}
