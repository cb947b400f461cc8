import { Alert } from 'antd';
import { leavesDoubt } from '../../contract/unclear-failures.ts';

interface Props {
  /** Stands above the reason when it has failed for certain. Otherwise, the reason says itself that nobody knows. */
  title: string;
  reason: string;
}

/** Why the last click has failed. It stands at the lower edge, so that nothing moves under the pointer. */
export function LastFailure({ title, reason }: Props) {
  const isUnclear = leavesDoubt(reason);
  return (
    <Alert
      className="alert-line round-last-failure"
      type={isUnclear ? 'warning' : 'error'}
      showIcon
      title={isUnclear ? reason : title}
      description={isUnclear ? undefined : reason}
    />
  );
}
