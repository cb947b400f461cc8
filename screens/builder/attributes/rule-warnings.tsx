import { Alert } from 'antd';
import { UnreadNotice } from '../unread-notice.tsx';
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
      <UnreadNotice key={warning} title={warning} reading={reading} retry={reload} />
    ) : (
      <Alert key={warning} type="warning" showIcon title={warning} />
    ),
  );
}
