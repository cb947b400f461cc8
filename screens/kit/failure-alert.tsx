import { Alert, type AlertProps } from 'antd';
import { leavesDoubt } from '../../contract/unclear-failures.ts';

interface Props extends Omit<AlertProps, 'title'> {
  /** Empty when nothing has failed. */
  failure: string;
}

/** Why an action has failed. What may have been done all the same isn't red: the seller would simply repeat it. */
export function FailureAlert({ failure, ...alert }: Props) {
  if (!failure) return null;
  return <Alert type={leavesDoubt(failure) ? 'warning' : 'error'} showIcon title={failure} {...alert} />;
}
