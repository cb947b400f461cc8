/*
 * Tells the seller about one trouble of the open round at a time: a failed action hides a failed
 * read, and without either nothing is rendered.
 */
import { Alert } from 'antd';
import { ActionButton } from '../kit/actions/index.ts';
import { readErrorText } from '../kit/error-text.ts';
import { LastFailure } from './last-failure.tsx';
import { useOpenRound, useRoundState } from './use-round.ts';

/** What a click has failed with stays until the next one. */
export function RoundFailure() {
  const round = useOpenRound();
  const failure = useRoundState(({ failure }) => failure);
  // Read before the first return, because React needs the same hooks in the same order on each
  // render.
  const readFailure = useRoundState(({ readFailure }) => readFailure);
  if (failure) return <LastFailure title="刚才的操作没有完成" reason={failure} />;
  if (!readFailure) return null;
  return (
    <Alert
      className="alert-line round-last-failure"
      type="warning"
      showIcon
      title="显示的可能不是最新内容"
      description={readErrorText(readFailure)}
      action={
        <ActionButton size="small" onClick={round.read}>
          重新读取
        </ActionButton>
      }
    />
  );
}
