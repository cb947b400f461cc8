import { Alert } from 'antd';
import { EmptyState, FailedState, LoadingState } from '../../kit/page/index.ts';
import type { OpenRound } from '../open-round/index.ts';
import { PublishedRound } from '../published-round/index.tsx';
import { RoundFailure } from '../round-failure.tsx';
import { useOpenRound, useRound, useRoundState } from '../use-round.ts';
import { FailuresNotice } from './failures-notice.tsx';
import { ReviewedLink } from './link.tsx';
import { StandingLine } from './progress-line.tsx';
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
  const snapshot = useRoundState(({ round }) => round?.snapshot);
  if (snapshot) return <PublishedRound snapshot={snapshot} show={frame.show} />;
  if (isRead) return <Review toPublish={frame.toPublish} />;
  return readFailure ? (
    <FailedState title="没能读到这些链接" reason={readFailure} retry={round.read} />
  ) : (
    <LoadingState text="正在读取…" />
  );
}

function Review({ toPublish }: Pick<RoundFrame, 'toPublish'>) {
  const links = useRound(({ links }) => links);
  const notice = useRound(({ source_notice }) => source_notice);
  const content = useSteadyContent();
  if (links.length === 0) return <EmptyState title="这里还没有链接" text="请返回选择，再生成一次。" />;
  return (
    <div className="round-review" ref={content}>
      <StandingLine toPublish={toPublish} />
      {notice && <Alert type="warning" showIcon title={notice} />}
      <FailuresNotice />
      {links.map(({ link_id }) => (
        <ReviewedLink key={link_id} linkId={link_id} />
      ))}
      <RoundFailure />
    </div>
  );
}
