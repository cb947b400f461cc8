/*
 * Sums up a one-click set in a line: a status tag, facts joined by dots, and a hint while work
 * goes on. `SetLine` derives the standing once and hands it to both `tagOf` and `factsOf`, so the
 * tag and the facts speak of the same phase. Without a set it leaves the line to `Outlook`, which
 * tells the expected price and limit, or what stands in the way. Nothing is stored here: it all
 * follows from the props and from whether payment is simulated.
 */
import { Fragment, type ReactNode } from 'react';
import { NOTHING_PAID } from '../../../../contract/images/costs.ts';
import { acceptedImages } from '../../../../contract/images/oneclick-adoption.ts';
import type { OneclickSet } from '../../../../contract/images/oneclick-set.ts';
import { Duration } from '../../../kit/duration.tsx';
import { payerOf, useSimulation } from '../../../kit/payer.ts';
import { StatusTag, type Tone } from '../../../kit/state-colors.tsx';
import type { PlannedJob } from '../../open-product/index.ts';
import { closedReason } from '../../sections/closed-reason.ts';
import { obstacleToSet } from './missing-inputs.ts';
import { SupplyButton } from './missing-step.tsx';
import type { SetProps } from './open-sets.ts';
import { RaiseLimit } from './raise-limit.tsx';
import {
  awaitsSample,
  isAtWork,
  isEditing,
  isFinished,
  isOneclickOpen,
  isUnfinished,
  isWanted,
  type Standing,
  standingOf,
} from './set-phases.ts';
import { lackOfMoney, mostForNext, yuanText } from './spending-limits.ts';

/** After the seller has stopped a set. */
export const LAST_CALLS = '做完手上的就停下';

/** How far the images are, and what they cost, in one line. */
export function SetLine(props: SetProps) {
  const { state, set, editor } = props;
  const standing = standingOf(state);
  // Stands before the early return because React needs the same hooks in the same order on every
  // render.
  const isSimulated = useSimulation();
  if (standing === 'none') return <Outlook {...props} />;
  // Once the product is being published, its images can't get there any more.
  const isUnused = closedReason(editor.state) !== '' && standing !== 'accepted' && !isAtWork(state);
  // Being unused goes before the standing. Finished images of a closed product would otherwise
  // still be tagged 等你确认, though there is nothing left to confirm.
  const [tag, kind] = isUnused ? (['未采用', 'neutral'] as const) : tagOf(set, standing);
  return (
    <>
      <StatusTag kind={kind} role="status">
        {tag}
      </StatusTag>
      <Facts facts={factsOf(props, standing, isSimulated)} />
      {isAtWork(state) && <span className="oneclick-hint">可以先去其他页面，不会中断</span>}
    </>
  );
}

/**
 * Falsy facts are dropped before the dots are placed, so callers can write conditions straight
 * into the array: `['a', false, 'b']` becomes "a · b".
 */
function Facts({ facts }: { facts: ReactNode[] }) {
  return (
    <span className="oneclick-facts">
      {facts.filter(Boolean).map((fact, place) => (
        <Fragment key={place}>
          {place > 0 && ' · '}
          {fact}
        </Fragment>
      ))}
    </span>
  );
}

/** Before the first click: what it costs, and who pays, or why it can't be clicked. */
function Outlook(props: SetProps) {
  const { state, set, editor } = props;
  const { estimate_cny, estimate_minutes, channel } = set;
  const isSimulated = useSimulation();
  // A simulation needs no channel, so only real payment ends here, before any price is named.
  if (!channel && !isSimulated)
    return <Facts facts={['直接做 10 张主图', <Orange key="channel">还没有能用的图片渠道</Orange>]} />;
  const price = !isSimulated && `预计约 ${yuanText(estimate_cny)}`;
  const outlook = ['直接做 10 张主图', price, `${estimate_minutes} 分钟`];
  // The open section has a notice for it.
  const obstacle = isOneclickOpen(state) || closedReason(editor.state) ? '' : obstacleToSet(set);
  // The way out depends on the obstacle: too little money for one image leads to the explanation
  // of the limit, anything else to the supply button.
  if (obstacle)
    return (
      <>
        <Facts
          facts={[...outlook, isSimulated && NOTHING_PAID, <Orange key="obstacle">{obstacle}</Orange>]}
        />
        {lackOfMoney(set) ? <RaiseLimit /> : <SupplyButton {...props} />}
      </>
    );
  // With a sample wished for, an untouched budget and 4 yuan left under the total cap, this is
  // min(6, 4) = 4. An estimate of 5 then turns the limit orange.
  const most = mostForNext(state, set);
  const payer = isSimulated ? NOTHING_PAID : channel && payerOf(channel);
  // In a simulation this appears only when it is below the estimate.
  const limit = `${isSimulated ? '模拟花费最多' : '最多花'} ${yuanText(most)}`;
  return (
    <Facts
      facts={[
        ...outlook,
        most < estimate_cny ? <Orange key="limit">{`${limit}，可能做不完`}</Orange> : !isSimulated && limit,
        <span key="payer" title={payer}>
          {payer}
        </span>,
      ]}
    />
  );
}

function Orange({ children }: { children: string }) {
  return (
    <span className="oneclick-warning" title={children}>
      {children}
    </span>
  );
}

/**
 * The order of the checks decides. `working` comes before the pause, so a paused set whose last
 * calls still run reads 生成中 and not 已暂停.
 */
function tagOf(set: OneclickSet, standing: Standing): [text: string, kind: Tone] {
  if (standing === 'accepted') return ['已完成', 'success'];
  if (standing === 'recognizing' || standing === 'planning') return ['准备中', 'info'];
  if (set.working) return ['生成中', 'info'];
  // An error, a sample to judge or photo facts to confirm need the seller, so they outweigh the
  // pause and end in 等你确认.
  const isStopped = set.paused && !set.error && !awaitsSample(set) && standing !== 'confirming';
  // An unplanned set has no slots, so `some` would find nothing left and it needs its own check.
  // Blocked slots don't count as left.
  const isLeft = standing === 'unplanned' || set.slots.some(isUnfinished);
  if (isStopped && isLeft) return set.cancelled ? ['已取消', 'neutral'] : ['已暂停', 'warning'];
  return ['等你确认', 'warning'];
}

/**
 * May return false entries, which `Facts` drops. The standings not handled in the switch are dealt
 * with below it.
 */
function factsOf({ state, set, editor }: SetProps, standing: Standing, isSimulated: boolean): ReactNode[] {
  const { since, receipt } = state;
  const { working, begun_at, spent_cny, unclear_cny, slots } = set;
  const paid = isSimulated ? '模拟花费' : standing === 'accepted' ? '共花' : '已花';
  const spent = `${paid} ${yuanText(spent_cny)}`;
  const unclear = unclear_cny > 0 && `另有 ${yuanText(unclear_cny)}可能已扣`;
  const duration = (from: number) => (
    <Fragment key="duration">
      已用 <Duration since={from} />
    </Fragment>
  );
  switch (standing) {
    case 'recognizing':
      return ['正在识别照片', duration(since)];
    case 'confirming': {
      // A missing receipt counts as no photos and no cost.
      const { images = [], billing } = receipt ?? {};
      const cost = billing?.cost_cny_known ?? 0;
      return [
        `已识别 ${images.filter(({ error }) => !error).length} 张照片`,
        cost > 0 && `花费 ${yuanText(cost)}`,
        billing?.cost_cny_unknown && '另有费用未知',
      ];
    }
    // Before the host reports a working set, time counts from the click. After that it counts from
    // `begun_at`; a missing one parses to NaN, which is falsy, so `since` steps in.
    case 'planning':
      // The set before was paid for by itself.
      return working
        ? ['正在写图片文案', set.paused && LAST_CALLS, duration(Date.parse(begun_at ?? '') || since), spent]
        : ['正在写图片文案', duration(since)];
    case 'accepted': {
      const { length: accepted } = slots.filter(slot => isWanted(slot, state));
      // Undefined means there is no receipt to count by, and then nothing is said. With 8 accepted
      // and 5 still listed, the line adds 商品里还有 5 张; with 8 listed it adds nothing.
      const left = countListed(set, editor.job);
      const isFewer = left !== undefined && left < accepted;
      const rest = left === 0 ? '商品里已经没有了' : `商品里还有 ${left} 张`;
      return [`${accepted} 张已放进商品`, isFewer && rest, spent, unclear];
    }
  }
  if (standing === 'texts') return ['图片上的文字', spent, unclear];
  if (standing === 'unplanned') return ['图片文案还没有写好', spent, unclear];
  return [
    progressOf(set),
    working && set.paused && LAST_CALLS,
    working && duration(Date.parse(begun_at ?? '') || since),
    spent,
    unclear,
  ];
}

/** How many images of the set are main images of the listing: the seller can take them out again. */
function countListed({ set_id = '' }: OneclickSet, job: PlannedJob): number | undefined {
  // Only the receipt of this set is handed on. Without one the result stays undefined, because 0
  // would claim that the seller has taken every image out.
  const receipt = job.preparation.oneclick_main_receipts?.[set_id];
  return receipt && acceptedImages({ oneclick_main_receipts: { [set_id]: receipt } }, job).length;
}

function progressOf(set: OneclickSet): string {
  const { slots } = set;
  if (isEditing(set)) return '正在修改图片';
  if (awaitsSample(set)) return '小样已生成';
  // A slot being worked on isn't finished even when it has an image, so making one again lowers
  // this count.
  const { length: finished } = slots.filter(isFinished);
  // Blocked slots are left out, or the total could never be reached: of 10 slots with 2 blocked
  // and 5 finished, the line says 5/8.
  const { length: total } = slots.filter(({ state }) => state !== 'blocked');
  return finished === total ? `${finished} 张图片已生成` : `已完成 ${finished}/${total} 张`;
}
