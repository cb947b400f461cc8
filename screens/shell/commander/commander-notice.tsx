import { CheckOutlined, CloseOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { ActionButton } from '../../kit/actions/index.ts';
import './commander.css';

interface Props {
  checking: boolean;
  finish(): void;
  cancel(): void;
}

/** Stands above the page while the task commander waits for a connection or a key that only the seller may type in. */
export function CommanderNotice({ checking, finish, cancel }: Props) {
  return (
    <Alert
      className="commander-notice"
      type="info"
      showIcon
      title="任务正在等待你完成安全输入"
      description="请在设置页填写并保存所需连接或密钥，然后点击完成核对。"
      action={
        <>
          <ActionButton
            uiRole="functional"
            size="small"
            icon={<CheckOutlined />}
            loading={checking}
            onClick={finish}
          >
            完成核对
          </ActionButton>
          <ActionButton uiRole="delete" size="small" icon={<CloseOutlined />} onClick={cancel}>
            取消输入
          </ActionButton>
        </>
      }
    />
  );
}
