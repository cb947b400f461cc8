import { ArrowRightOutlined } from '@ant-design/icons';
import { ActionButton } from '../kit/actions/index.ts';
import { useTaskBoard } from './use-board.ts';

/** The way on from a failure that a login would have spared. */
export function LoginLink({ error }: { error: string }) {
  const { navigate } = useTaskBoard();
  if (!error.includes('登录')) return null;
  return (
    <ActionButton
      className="task-login-link"
      type="link"
      size="small"
      icon={<ArrowRightOutlined />}
      onClick={() => void navigate('stores')}
    >
      去核验登录
    </ActionButton>
  );
}
