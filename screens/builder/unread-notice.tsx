import { ReloadOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { ActionButton } from '../kit/actions/index.ts';

interface Props {
  /** What could not be read, and what still works. */
  title: string;
  reason?: string;
  /** Whether it is being read again. */
  reading: boolean;
  retry(): void;
}

/** Stands below fields whose choices could not be read. */
export function UnreadNotice({ title, reason, reading, retry }: Props) {
  return (
    <Alert
      className="alert-line"
      type="warning"
      showIcon
      title={title}
      description={reason}
      action={
        <ActionButton size="small" icon={<ReloadOutlined />} loading={reading} onClick={retry}>
          重试
        </ActionButton>
      }
    />
  );
}
