import { CaretRightOutlined, PauseOutlined, SendOutlined } from '@ant-design/icons';
import dayjs from 'dayjs';
import type { ReactNode } from 'react';
import { TITLE_LENGTH } from '../../../contract/limits.ts';
import type { ImageChange, MultiLinkPlanState } from '../../../contract/rounds/state.ts';
import { slotState } from '../../../contract/rounds/state.ts';
import { ActionButton, RunButton } from '../../kit/actions/index.ts';
import { shortTime } from '../../kit/short-time.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { roundClosedReason } from '../closed-reason.ts';
import { NO_KEY, useImagePayer } from '../image-payer.ts';
import type { OpenRound } from '../open-round/index.ts';
import { goToLink } from '../places.ts';
import { useOpenRound, useRound, useRoundState } from '../use-round.ts';
import { PHASE_TAGS, type Phase, type Standing, standingOf } from './progress.ts';

/** How far the round is, and what makes it go on. It stays on top while the links scroll. */
export function StandingLine({ toPublish }: { toPublish(): void }) {
  const round = useRound(round => round);
  const isBeginning = useRoundState(({ running }) => running === 'v2_generate');
  const standing = standingOf(round);
  // The click that has opened the review is still on its way.
  const phase = isBeginning && standing.phase === 'waiting' ? 'generating' : standing.phase;
  const [tag, tone] = PHASE_TAGS[phase];
  const changes = changesOf(round);
  const isSettled = phase === 'complete' || phase === 'off';
  const isDone = phase === 'complete' && isAtRest(changes);
  const titlesFit = round.links.every(
    ({ active, link_id }) =>
      !active || [...(round.title.links[link_id]?.current_title ?? '')].length === TITLE_LENGTH,
  );
  return (
    <div className="round-standing">
      <StatusTag kind={tone}>{tag}</StatusTag>
      {isSettled ? (
        <>
          <strong>{settledText(standing, changes, titlesFit)}</strong>
          <Undecided {...changes} />
          {isDone && <RedrawCost />}
          {phase !== 'off' && <End>{counts(standing).join(' · ')}</End>}
          {/* Not where the work was paused a moment ago. */}
          {isDone && titlesFit && (
            <ActionButton size="small" uiRole="primary" icon={<SendOutlined />} onClick={toPublish}>
              去上架
            </ActionButton>
          )}
        </>
      ) : (
        <>
          {counts(standing).map(count => (
            <span key={count} data-widest={count.replace(/\d+\/(\d+)/, '$1/$1')}>
              {count}
            </span>
          ))}
          {phase !== 'faulty' && (
            <progress className="progress" value={standing.images} max={standing.wantedImages} aria-hidden />
          )}
          <Steering round={round} standing={standing} phase={phase} />
          <Undecided {...changes} />
        </>
      )}
    </div>
  );
}

function counts({ titles, texts, links, images, wantedImages }: Standing): string[] {
  return [`标题 ${titles}/${links}`, `SKU文案 ${texts}/${links}`, `主图 ${images}/${wantedImages}`];
}

interface Changes {
  /** How many images are being redrawn. */
  drawn: number;
  /** The link of each change that waits for the seller. */
  undecided: string[];
}

function changesOf({ links, manual_changes }: MultiLinkPlanState): Changes {
  const active = links.filter(({ active }) => active).map(({ link_id }) => link_id);
  const imagesOf = (id: string) => manual_changes[id]?.images ?? [];
  const isDrawn = ({ request }: ImageChange) =>
    request.state === 'generating' || request.state === 'querying';
  return {
    drawn: active.flatMap(imagesOf).filter(isDrawn).length,
    undecided: active.flatMap(id => {
      const { title, sku } = manual_changes[id] ?? {};
      const images = imagesOf(id).filter(image => !isDrawn(image));
      return [title, sku, ...images].filter(Boolean).map(() => id);
    }),
  };
}

/** The buttons that decide stand below the images of a link, which can be out of sight. */
function Undecided({ undecided }: Changes) {
  const [first] = undecided;
  if (!first) return null;
  return (
    <ActionButton type="link" size="small" icon={null} onClick={() => goToLink(first)}>
      {`${undecided.length} 处修改还没有采用`}
    </ActionButton>
  );
}

function isAtRest({ drawn, undecided }: Changes): boolean {
  return drawn + undecided.length === 0;
}

/** A start with a title of another length would only offer a copy of the round. */
function settledText({ phase, links }: Standing, changes: Changes, titlesFit: boolean): string {
  if (phase === 'off') return '所有链接都停用了。恢复要用的链接，再继续。';
  return [
    `${links} 个链接${links > 1 ? '都' : ''}做好了。`,
    changes.drawn > 0 && `正在重画 ${changes.drawn} 张图片。`,
    isAtRest(changes) &&
      (titlesFit ? '请核对，不满意的可以单独改。' : `标题要正好 ${TITLE_LENGTH} 个字，改好就可以上架。`),
  ]
    .filter(Boolean)
    .join('');
}

/** Below each image, where its button is, there is no room for it. */
function RedrawCost() {
  const { payer, lacksKey } = useImagePayer();
  return !lacksKey && <span className="hint">{`每次重画生成 1 张图片 · ${payer}`}</span>;
}

interface SteeringProps {
  round: MultiLinkPlanState;
  standing: Standing;
  phase: Phase;
}

function Steering({ round, standing, phase }: SteeringProps) {
  const open = useOpenRound();
  const closedReason = roundClosedReason(round);
  const closed = { disabled: closedReason !== '', disabledReason: closedReason };
  const flows = Object.values(round.images.links);
  const isMakingImages = flows.some(({ scheduler }) => scheduler.state === 'running');
  const states = flows.flatMap(({ slots }) => slots.map(slotState));
  // The service makes only a few images at once, and those of earlier rounds come first.
  const isQueued =
    isMakingImages &&
    standing.titles === standing.links &&
    !states.some(state => state === 'generating' || state === 'querying');
  const steer = (operation: 'pause' | 'resume') => () => open.act('v2_image', { operation });
  switch (phase) {
    case 'generating':
      return (
        <>
          {isMakingImages && (
            <RunButton {...closed} size="small" icon={<PauseOutlined />} run={steer('pause')}>
              暂停
            </RunButton>
          )}
          <End>
            {isQueued ? '还在给前面的商品做图，做完就轮到这里。' : `${timeOfDay(round.created_at)} 开始。`}
            可以关闭，生成会继续。
          </End>
        </>
      );
    case 'paused':
      return (
        <>
          <RunButton {...closed} size="small" icon={<CaretRightOutlined />} run={steer('resume')}>
            继续
          </RunButton>
          <End>已经开始的图片会做完，其他的等你点“继续”。</End>
        </>
      );
    default:
      return standing.open.length > 0 && <GoOn standing={standing} closedReason={closedReason} />;
  }
}

function End({ children }: { children: ReactNode }) {
  return <span className="hint round-standing-end">{children}</span>;
}

/** Makes what is still missing although nothing runs, such as when the first click didn't reach the program. */
function GoOn({ standing, closedReason }: { standing: Standing; closedReason: string }) {
  const round = useOpenRound();
  const { payer, lacksKey } = useImagePayer();
  const { open, openImages, isRetry } = standing;
  const images = [...openImages.values()].reduce((sum, count) => sum + count, 0);
  const isOnlyImages = open.length === 1 && images > 0;
  const reason = closedReason || (isOnlyImages && lacksKey ? NO_KEY : '');
  return (
    <>
      <RunButton
        size="small"
        icon={<CaretRightOutlined />}
        disabled={reason !== ''}
        disabledReason={reason}
        run={() => goOn(round, standing, lacksKey)}
      >
        {isRetry ? '重试失败图片' : '继续生成'}
      </RunButton>
      {images > 0 && (
        <End>
          {lacksKey ? `${NO_KEY}。主图可以在“高级”里换成自己的图片。` : `生成 ${images} 张主图 · ${payer}`}
        </End>
      )}
    </>
  );
}

async function goOn(round: OpenRound, { open, openImages }: Standing, lacksKey: boolean): Promise<void> {
  const components = open.filter(component => component !== 'images');
  if (components.length > 0 && !(await round.act('v2_generate', { components }))) return;
  if (lacksKey) return;
  // Not of the whole round: a link that is switched off would have images made as soon as it is restored.
  for (const link_id of openImages.keys())
    if (!(await round.act('v2_image', { operation: 'generate', link_id }))) return;
}

/** The day is only said when it isn't today. */
function timeOfDay(at: string): string {
  return dayjs(at).isSame(dayjs(), 'day') ? dayjs(at).format('HH:mm') : shortTime(at);
}
