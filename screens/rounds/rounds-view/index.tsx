import { ReloadOutlined } from '@ant-design/icons';
import { useEffect, useRef, useState } from 'react';
import type { MultiLinkRound } from '../../../contract/rounds/state.ts';
import { ActionButton, focusPart } from '../../kit/actions/index.ts';
import { Card, SampleTag } from '../../kit/page/index.ts';
import { shortTime } from '../../kit/short-time.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import { useAnswer } from '../../kit/use-answer.ts';
import { leaving } from '../leaving.ts';
import { createOpenRound, type OpenRound } from '../open-round/index.ts';
import { MultiLinkReviewPanel } from '../review/index.tsx';
import { sendAction } from '../send-action.ts';
import { RoundContext, useOpenRound, useRoundState } from '../use-round.ts';
import './rounds-view.css';

interface Props {
  /** The round that is shown first. */
  planId: string;
  /** The record of its product. */
  parentRecordId: string;
  /** Both get the round that was shown last. */
  onClose(planId: string): void;
  toPublish(planId: string): void;
}

/** A round on the page of publish tasks. From here, the seller also gets to the other rounds of its product. */
export function MultiLinkRoundsView({ planId, parentRecordId, onClose, toPublish }: Props) {
  const [round, show] = useState(() => createOpenRound(planId));
  // A copy is a further one.
  const { content: rounds = [], read } = useAnswer(
    `rounds ${parentRecordId} ${round.planId}`,
    async () => (await sendAction('v2_round_list', { parent_record_id: parentRecordId }, READ_LIMIT)).rounds,
    parentRecordId,
  );
  const others = rounds.filter(({ plan_id }) => plan_id !== round.planId);
  return (
    <RoundContext value={round}>
      {/* Another one for each round: what was typed for one never lands in another. */}
      <ShownRound
        key={round.planId}
        others={others}
        show={show}
        readOthers={read}
        close={leaving(() => onClose(round.planId))}
        toPublish={leaving(() => toPublish(round.planId))}
      />
    </RoundContext>
  );
}

interface ShownRoundProps {
  others: readonly MultiLinkRound[];
  readOthers(): void;
  show(round: OpenRound): void;
  close(): void;
  toPublish(): void;
}

function ShownRound({ others, readOthers, show, close, toPublish }: ShownRoundProps) {
  const round = useOpenRound();
  const title = useRoundState(({ round }) => round?.product_title);
  const card = useRef<HTMLElement>(null);
  useEffect(() => round.open(), [round]);
  useEffect(() => {
    // The button that has led here is gone. Whoever has changed the tab goes on there.
    if (document.activeElement !== document.body) return;
    card.current?.scrollIntoView({ block: 'nearest' });
    focusPart(card.current);
  }, []);
  const refresh = () => {
    readOthers();
    return round.read();
  };
  return (
    <Card
      ref={card}
      className="rounds-view"
      title="多链接审核"
      note={
        <>
          {title} <SampleTag />
        </>
      }
      actions={
        <>
          <ActionButton size="small" icon={<ReloadOutlined />} onClick={refresh}>
            刷新
          </ActionButton>
          <ActionButton size="small" onClick={close}>
            关闭
          </ActionButton>
        </>
      }
    >
      <MultiLinkReviewPanel show={show} toPublish={toPublish} />
      {others.length > 0 && (
        <div className="rounds-view-others">
          <h3>这个商品的其他链接</h3>
          <div className="controls">
            {others.map(other => (
              <ActionButton
                key={other.plan_id}
                size="small"
                icon={null}
                onClick={leaving(() => show(createOpenRound(other.plan_id)))}
              >
                {roundText(other)}
              </ActionButton>
            ))}
          </div>
        </div>
      )}
    </Card>
  );
}

function roundText({ created_at, link_count, published_store_ids: { length } }: MultiLinkRound): string {
  return [shortTime(created_at), `${link_count} 个链接`, length > 0 && `${length} 家店铺已上架`]
    .filter(Boolean)
    .join(' · ');
}
