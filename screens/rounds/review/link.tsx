/*
 * Builds the card in which the seller checks one link and changes its title, images and SKU texts.
 * Each part takes only the link id and reads its own piece of the round, so the card passes down
 * almost no data. The card also works out why the link can't be changed, if so, and shares that
 * reason with everything inside it. Buttons send their operation to the open round, and the card
 * shows the outcome when the round changes.
 */
import { memo } from 'react';
import { rangeText } from '../../../contract/money.ts';
import type { SkuEntry, TitleEntry, WorkState } from '../../../contract/rounds/state.ts';
import { ClosedReasonContext, RunButton } from '../../kit/actions/index.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { ChangedText } from '../changed-text.tsx';
import { roundClosedReason } from '../closed-reason.ts';
import { LinkButton } from '../link-button.tsx';
import { LinkTools } from '../link-tools/index.tsx';
import { linkPlace } from '../places.ts';
import { TitleLength } from '../title-length.tsx';
import { useOpenRound, useRound } from '../use-round.ts';
import { LinkChanges } from './changes.tsx';
import { LinkImages } from './link-images.tsx';
import { PHASE_TAGS, phaseOfLink } from './progress.ts';

/** The rows that show how the texts have changed. All of them are below “高级”. */
const SHOWN_ROWS = 2;

/** One of the listings: its title, what isn't adopted yet, its images and its SKU texts. */
export const ReviewedLink = memo(({ linkId }: { linkId: string }) => {
  const link = useRound(({ links }) => links.find(({ link_id }) => link_id === linkId));
  const roundReason = useRound(roundClosedReason);
  // The link may be gone from the round while its card is still mounted. This check has to come
  // after the hooks, which must run in the same order on every render.
  if (!link) return null;
  // The reason that closes the whole round goes first; an empty text means that the link can be
  // changed.
  const closedReason = roundReason || (link.active ? '' : '链接已停用，恢复后才能修改');
  return (
    <ClosedReasonContext value={closedReason}>
      <section
        className="reviewed-link steady-buttons"
        id={linkPlace(linkId)}
        data-off={!link.active}
        aria-label={`链接 ${link.display_index}`}
      >
        <header>
          <h3>{`链接 ${link.display_index}`}</h3>
          <span className="reviewed-link-state">
            <LinkState linkId={linkId} />
          </span>
          <LinkTitle linkId={linkId} />
          <LinkSwitch linkId={linkId} isActive={link.active} />
        </header>
        <LinkImages linkId={linkId} />
        {/* Below the images, so that the one that was clicked stays where it is. */}
        <LinkChanges linkId={linkId} />
        <SkuTexts linkId={linkId} />
        <LinkTools linkId={linkId} />
      </section>
    </ClosedReasonContext>
  );
});

/**
 * Picks one tag for the whole link. The phase decides, with two exceptions: a complete link with
 * similar images shows how many there are, and a waiting link whose title or SKU texts wait has a
 * fixed neutral tag.
 */
function LinkState({ linkId }: { linkId: string }) {
  const phase = useRound(round => phaseOfLink(round, linkId));
  // Counts slots, not reminders; a link without images has 0.
  const similar = useRound(
    ({ images }) => images.links[linkId]?.slots.filter(slot => slot.similarity_reminder).length ?? 0,
  );
  const isNext = useRound(({ title, sku }) =>
    [title, sku].some(({ links }) => links[linkId]?.status.status === 'waiting'),
  );
  const [text, tone] = PHASE_TAGS[phase];
  if (phase === 'complete' && similar > 0)
    return <StatusTag kind="warning">{`${similar} 张相似度提醒`}</StatusTag>;
  if (phase === 'waiting' && isNext) return <StatusTag kind="neutral">等待</StatusTag>;
  return <StatusTag kind={tone}>{phase === 'generating' ? '处理中' : text}</StatusTag>;
}

/**
 * Only shown while there is no title; states without an entry read as waiting.
 */
const TITLE_STATES: Partial<Record<WorkState, string>> = {
  generating: '正在写标题…',
  failed: '没有写成',
};

function LinkTitle({ linkId }: { linkId: string }) {
  const round = useOpenRound();
  const { current_title, status: state } = useRound(({ title }) => title.links[linkId] as TitleEntry);
  const { status } = state;
  // Waiting with a title at hand means that a new one is due. The button is then disabled, so that
  // a second title isn't asked for meanwhile.
  const isWriting = status === 'generating' || (status === 'waiting' && current_title !== '');
  // A title that exists is replaced by regenerating it. Without one, the button only appears after
  // a failure, and the generation of the title is run again as a retry.
  const write = () =>
    current_title
      ? round.act('v2_title', { link_id: linkId, operation: 'regenerate' })
      : round.act('v2_generate', { link_id: linkId, component: 'title', retry: true });
  return (
    <>
      <span className="hint">智能标题</span>
      {current_title ? (
        <strong>{current_title}</strong>
      ) : (
        <span className="hint">{TITLE_STATES[status] ?? '等待'}</span>
      )}
      {current_title && <TitleLength title={current_title} />}
      {(current_title || status === 'failed') && (
        <LinkButton
          disabled={isWriting}
          disabledReason={isWriting ? '正在写新标题，请稍候' : undefined}
          run={write}
        >
          {current_title ? '换标题' : '再写一次'}
        </LinkButton>
      )}
    </>
  );
}

/** A link that is switched off can still be switched on. */
function LinkSwitch({ linkId, isActive }: { linkId: string; isActive: boolean }) {
  const round = useOpenRound();
  // Reads the reason of the round alone. The reason shared by the card also covers a link that is
  // switched off, and would lock the very button that restores it.
  const closedReason = useRound(roundClosedReason);
  return (
    <RunButton
      className="reviewed-link-switch"
      type="text"
      size="small"
      icon={null}
      disabled={closedReason !== ''}
      disabledReason={closedReason}
      run={() => round.act(isActive ? 'v2_link_disable' : 'v2_link_restore', { link_id: linkId })}
    >
      {isActive ? '停用' : '恢复'}
    </RunButton>
  );
}

/**
 * A failure isn't listed, because it gets a tag and a retry button of its own.
 */
const TEXT_STATES: Partial<Record<WorkState, string>> = {
  waiting: '等待',
  generating: '生成中',
};

function SkuTexts({ linkId }: { linkId: string }) {
  const round = useOpenRound();
  const { rows, status: state } = useRound(({ sku }) => sku.links[linkId] as SkuEntry);
  const { status } = state;
  // The round can be without prices; the range is then asked for with an empty list.
  const prices = useRound(({ prices = {} }) => rangeText(Object.values(prices).flat()));
  // The count is only told when rows are hidden: with 5 rows it says “共 5 个SKU” before the price
  // range, with 2 rows the range stands alone. If neither is there, the line is left out.
  const summary = [rows.length > SHOWN_ROWS && `共 ${rows.length} 个SKU`, prices].filter(Boolean).join(' · ');
  return (
    <div className="round-texts">
      <strong>SKU文案</strong>
      <div>
        {TEXT_STATES[status] && <span className="hint">{TEXT_STATES[status]}</span>}
        {status === 'failed' && (
          <span>
            <StatusTag kind="error">失败</StatusTag>
            <LinkButton
              aria-label="重试SKU文案"
              run={() => round.act('v2_generate', { link_id: linkId, component: 'sku', retry: true })}
            >
              重试
            </LinkButton>
          </span>
        )}
        {rows.slice(0, SHOWN_ROWS).map(({ before1, before2, value1, value2 }, index) => (
          <ChangedText key={index} before={[before1, before2]} now={[value1, value2]} />
        ))}
        {summary && <span className="hint">{summary}</span>}
      </div>
    </div>
  );
}
