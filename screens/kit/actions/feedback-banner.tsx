/*
 * Picks one recent record from the shared action store and shows it as an alert until eight
 * seconds after the action ended. The timer, the close button and the button that opens the page
 * all end it through dismissActionRecord. The banner holds no state of its own: its subscription
 * to the store makes it choose again.
 */
import { CloseOutlined, FileSearchOutlined } from '@ant-design/icons';
import { Alert, type AlertProps } from 'antd';
import { useEffect } from 'react';
import type { ActionStatus } from '../action-result.ts';
import { groupedErrorText } from '../error-text.ts';
import { OriginalText } from '../original-text.tsx';
import { fireWindowEvent } from '../window-events.ts';
import { type ActionRecord, actionRecords, dismissActionRecord, useActionStore } from './action-records.ts';
import { ActionButton } from './button.tsx';

const FEEDBACK_DISPLAY_MS = 8000;
const MOST_RECENT = 5;

/**
 * A status without an entry here, or a record without a status, is shown as info.
 */
const ALERT_TYPES: Partial<Record<ActionStatus, AlertProps['type']>> = {
  failed: 'error',
  uncertain: 'warning',
  success: 'success',
};

/** Shows for a short time how the latest action of the current page ended. */
export function ActionFeedbackBanner() {
  useActionStore();
  const record = latestFeedbackRecord();

  useEffect(() => {
    if (!record) return;
    // Counts only the time that is left: for a record that ended 3 seconds ago, the timer runs
    // 5000 ms. When another record takes over, the cleanup stops the old timer, and the new record
    // gets its own.
    const timer = setTimeout(() => dismissActionRecord(record), expiresAt(record) - Date.now());
    return () => clearTimeout(timer);
  }, [record]);

  return (
    <div className="action-feedback" role="status">
      {record && <Feedback record={record} />}
    </div>
  );
}

/** A neutral outcome tells the seller nothing new. Those of other pages were dismissed when this one opened. */
function latestFeedbackRecord(): ActionRecord | undefined {
  // The cut to five comes before the checks below, so dismissed, expired and neutral records still
  // take up places. If all five fail the checks, nothing is shown, even if an earlier record would
  // pass.
  const recent = actionRecords()
    .filter(record => record.async && !record.assistant)
    .slice(-MOST_RECENT);
  // Once the newest is dismissed, an earlier one with time left can appear.
  return recent.findLast(
    record => !record.dismissed && expiresAt(record) > Date.now() && record.status !== 'neutral',
  );
}

function expiresAt({ endedAt }: ActionRecord): number {
  return endedAt + FEEDBACK_DISPLAY_MS;
}

function Feedback({ record }: { record: ActionRecord }) {
  const open = () => {
    dismissActionRecord(record);
    // A record without a target can only lead to its page.
    fireWindowEvent('action-feedback-open', record.target ?? { page: record.page });
  };
  return (
    <Alert
      role="none"
      showIcon
      type={ALERT_TYPES[record.status ?? 'neutral'] ?? 'info'}
      title={record.label}
      description={
        <>
          <div>{groupedErrorText(record.text)}</div>
          {record.rawError && <OriginalText>{record.rawError}</OriginalText>}
          {record.page && (
            <ActionButton
              className="action-feedback-open"
              uiRole="functional"
              size="small"
              icon={<FileSearchOutlined />}
              onClick={open}
            >
              {record.target ? '查看任务详情' : '查看操作页面'}
            </ActionButton>
          )}
        </>
      }
      action={
        <ActionButton
          type="text"
          size="small"
          icon={<CloseOutlined />}
          title="关闭操作提示"
          aria-label="关闭操作提示"
          onClick={() => dismissActionRecord(record)}
        />
      }
    />
  );
}
