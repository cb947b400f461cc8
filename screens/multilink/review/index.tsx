import { Alert } from 'antd';
import { ActionButton } from '../../kit/actions/index.ts';
import { readErrorText } from '../../kit/error-text.ts';
import { EmptyState, FailedState, LoadingState } from '../../kit/page/index.ts';
import { LastFailure } from '../last-failure.tsx';
import type { OpenRound } from '../open-round/index.ts';
import { PublishedRound } from '../snapshot/index.tsx';
import { useOpenRound, useRound, useRoundState } from '../use-round.ts';
import { FailuresNotice } from './failures-notice.tsx';
import { ReviewedLink } from './link.tsx';
import { StandingLine } from './standing-line.tsx';
import { useSteadyContent } from './steady-content.ts';
import './review.css';

/** What the frame around a round does for it. */
export interface RoundFrame {
  /** Puts another round in its place. */
  show(round: OpenRound): void;
  /** Leads the seller to where it is published. */
  toPublish(): void;
}

/** A round as the seller checks it. Its frame follows it, and has the title and the buttons for the whole page. */
export function MultiLinkReviewPanel(frame: RoundFrame) {
  const round = useOpenRound();
  const isRead = useRoundState(({ round }) => round !== null);
  const readFailure = useRoundState(({ readFailure }) => readFailure);
  if (isRead) return <Review {...frame} />;
  return readFailure ? (
    <FailedState title="没能读取这些链接" reason={readFailure} retry={round.read} />
  ) : (
    <LoadingState text="正在读取…" />
  );
}

function Review({ show, toPublish }: RoundFrame) {
  const links = useRound(({ links }) => links);
  const snapshot = useRound(({ snapshot }) => snapshot);
  const notice = useRound(({ source_notice }) => source_notice);
  const content = useSteadyContent();
  if (links.length === 0) return <EmptyState title="这里还没有链接" text="请返回选择，再生成一次。" />;
  return (
    <div className="round-review" ref={content}>
      {snapshot ? (
        <PublishedRound {...{ snapshot, show }} />
      ) : (
        <>
          <StandingLine toPublish={toPublish} />
          {notice && <Alert type="warning" showIcon title={notice} />}
          <FailuresNotice />
          {links.map(({ link_id }) => (
            <ReviewedLink key={link_id} linkId={link_id} />
          ))}
        </>
      )}
      <RoundFailure />
    </div>
  );
}

/** What a click has failed with stays until the next one. */
function RoundFailure() {
  const round = useOpenRound();
  const failure = useRoundState(({ failure }) => failure);
  const readFailure = useRoundState(({ readFailure }) => readFailure);
  if (failure)
    return (
      <LastFailure title="刚才的操作没有完成" unclearTitle="刚才的操作是否完成还未知" reason={failure} />
    );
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
