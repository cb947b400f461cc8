import { ArrowRightOutlined } from '@ant-design/icons';
import { ActionButton } from '../kit/actions/index.ts';
import { LOGGED_IN_SINCE } from './task-standing.ts';
import { useBoard, useTaskBoard } from './use-board.ts';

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

/** For links that have failed: leads to the login that one of their stores lacks, or says that it is there now. */
export function LoginOfLinks({ executionIds }: { executionIds: readonly string[] }) {
  const isAmong = (keys: readonly string[]) => executionIds.some(id => keys.includes(id));
  const lacksLogin = useBoard(({ tasksWithoutLogin }) => isAmong(tasksWithoutLogin));
  const hasNewLogin = useBoard(({ tasksWithNewLogin }) => isAmong(tasksWithNewLogin));
  if (lacksLogin) return <LoginLink />;
  return hasNewLogin && <span style={{ color: 'var(--result-warning)' }}>{LOGGED_IN_SINCE}</span>;
}
