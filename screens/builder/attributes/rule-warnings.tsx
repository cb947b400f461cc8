/*
 * Shows a warning equal to READ_FAILED as a notice whose retry calls reload, and other warnings as
 * plain alerts. The text doubles as the React key, so two equal warnings would clash.
 */
import { Alert } from 'antd';
import { FailedNotice } from '../../kit/page/index.ts';
import { READ_FAILED } from './attribute-rules.ts';

interface Props {
  warnings: string[];
  reading: boolean;
  reload(): void;
}

/** What the seller should know about the marketplace's rules. */
export function RuleWarnings({ warnings, reading, reload }: Props) {
  return warnings.map(warning =>
    warning === READ_FAILED ? (
      <FailedNotice inForm retryText="重试" key={warning} title={warning} reading={reading} retry={reload} />
    ) : (
      <Alert key={warning} type="warning" showIcon title={warning} />
    ),
  );
}
