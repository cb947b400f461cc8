/*
 * Shows the frozen content of a round and offers the way on from it, which is a copy that can be
 * changed. The links and the SKU count come from the snapshot prop, while the round hooks supply
 * the planned state and the copying itself. A copy that succeeds goes to show, which puts it in
 * the place of this round.
 */
import { CopyOutlined } from '@ant-design/icons';
import type { RoundSnapshot } from '../../../contract/rounds/published-round.ts';
import { RunButton } from '../../kit/actions/index.ts';
import type { OpenRound } from '../open-round/index.ts';
import { RoundFailure } from '../round-failure.tsx';
import { useOpenRound, useRound } from '../use-round.ts';
import { SnapshotLinkCard } from './link.tsx';
import './published-round.css';

interface Props {
  snapshot: RoundSnapshot;
  /** Puts another round in the place of this one. */
  show(round: OpenRound): void;
}

/** What a frozen round publishes. It can only be read. */
export function PublishedRound({ snapshot: { links, count }, show }: Props) {
  const round = useOpenRound();
  const isPlanned = useRound(({ planned }) => planned);
  // When copy gives nothing back, show isn't called and the frozen round stays on the page.
  const copy = async () => {
    const copied = await round.copy();
    if (copied) show(copied);
  };
  return (
    <div className="round-review">
      <div className="round-standing steady-buttons">
        <strong>发布内容快照（只读）</strong>
        {isPlanned ? (
          // A copy would be published beside it.
          '到点会照这份内容上架。要修改，请先在列表里取消计划。'
        ) : (
          <>
            要修改，请复制为新的一轮。
            <RunButton size="small" icon={<CopyOutlined />} run={copy}>
              复制后修改
            </RunButton>
          </>
        )}
        <span className="hint round-standing-end">{`发布内容：${links.length} 个链接，SKU ${count} 个`}</span>
      </div>
      {links.map(link => (
        <SnapshotLinkCard key={link.link_id} link={link} />
      ))}
      <RoundFailure />
    </div>
  );
}
