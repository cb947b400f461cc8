/*
 * A small link button that takes the seller to the 'stores' page, where the logins of the stores
 * are checked.
 */
import { ArrowRightOutlined } from '@ant-design/icons';
import { ActionButton } from '../kit/actions/index.ts';
import { useTaskBoard } from './use-board.ts';

export function LoginLink() {
  const { navigate } = useTaskBoard();
  return (
    <ActionButton
      className="task-link"
      type="link"
      size="small"
      icon={<ArrowRightOutlined />}
      onClick={() => void navigate('stores')}
    >
      去核验登录
    </ActionButton>
  );
}
