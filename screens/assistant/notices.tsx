/*
 * Shows up to two notices from the assistant's shared state: that the messages couldn't be
 * refreshed, with a way to read them again, and how the last action ended, with a button for its
 * plan.
 */
import { Alert } from 'antd';
import { changeAround } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { FailedNotice } from '../kit/page/index.ts';
import { useAssistant, useAssistantPart } from './assistant-context.ts';
import { PlanButton } from './plan-button.tsx';

/** Between the messages and the field, which doesn't move: how the last action has ended, and whether the messages are old. */
export function Notices({ navigate }: { navigate: Navigate }) {
  const { read, clearOutcome } = useAssistant();
  const outcome = useAssistantPart(({ outcome }) => outcome);
  // Applies only while a session is shown. Without one, the message list reports the failed read
  // itself, and the seller would see it twice.
  const isOld = useAssistantPart(({ session, readFailure }) => session !== null && readFailure !== '');
  const reason = useAssistantPart(({ readFailure }) => readFailure);
  if (!outcome && !isOld) return null;

  return (
    <div className="conversation-notices">
      {isOld && <FailedNotice inForm title="会话暂时没有更新" reason={reason} retry={read} />}
      {outcome && (
        <Alert
          className="alert-line"
          showIcon
          type={outcome.kind}
          title={outcome.text}
          closable={{
            // The close button disappears together with its notice, so clearing goes through
            // `changeAround` with that button.
            onClose: ({ currentTarget }) => changeAround(currentTarget, clearOutcome),
            'aria-label': '关闭',
          }}
          action={<PlanButton plan={outcome.plan} navigate={navigate} />}
        />
      )}
    </div>
  );
}
