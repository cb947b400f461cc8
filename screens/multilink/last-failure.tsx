import { Alert } from 'antd';
import { leavesDoubt } from '../../contract/phrases.ts';

interface Props {
  /** What the seller reads when it has failed for certain, and when nobody knows. */
  title: string;
  unclearTitle: string;
  reason: string;
}

/** Why the last click has failed. It stands at the lower edge, so that nothing moves under the pointer. */
export function LastFailure({ title, unclearTitle, reason }: Props) {
  const isUnclear = leavesDoubt(reason);
  return (
    <Alert
      className="alert-line round-last-failure"
      type={isUnclear ? 'warning' : 'error'}
      showIcon
      title={isUnclear ? unclearTitle : title}
      description={reason}
    />
  );
}
