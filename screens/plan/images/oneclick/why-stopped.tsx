import { Alert, type AlertProps } from 'antd';
import { useState } from 'react';
import { NOTHING_PAID } from '../../../../contract/images/costs.ts';
import { type OneclickSet, RAISE_LIMIT } from '../../../../contract/images/oneclick-set.ts';
import { ActionButton } from '../../../kit/actions/index.ts';
import { useSimulation } from '../../../kit/payer.ts';
import { stoppedText } from '../../image-progress.ts';
import { channelStep } from '../channel-step.ts';
import { ChannelButton } from './channel-button.tsx';
import { missingElsewhere } from './missing-inputs.ts';
import { MissingStep, missingStepText } from './missing-step.tsx';
import type { SetProps } from './open-sets.ts';
import { RaiseLimit } from './raise-limit.tsx';
import { fitsProduct, isWanted, standingOf } from './set-phases.ts';
import { lackOfMoney, mostForNext, yuanText } from './spending-limits.ts';

/** What keeps the images from going on, and the way out. */
interface Obstacle extends Pick<AlertProps, 'type' | 'action'> {
  title?: string;
  text: string;
}

const FAILED = '这次没有完成';
const CHANGED = '商品资料已变化，请核对原图后再开始';
/** What was asked for is there. Only its costs aren't those that were expected. */
const ABOUT_COSTS = ['UNKNOWN_USAGE', 'OVERSPENT'];
/** Nothing is lost then, or nobody knows. */
const IN_ORANGE = ['BUDGET_LIMIT', 'UNKNOWN_OUTCOME', ...ABOUT_COSTS];

/** One at most. How the last click has failed is newer than what was before. */
export function Notice(props: SetProps) {
  const { state, set } = props;
  /** The click or the run after which the seller has changed the channel. The next one can be refused again. */
  const [settled, settle] = useState<unknown>();
  if (state.doing || set.working) return null;
  const obstacle = obstacleTo(props);
  const failed = state.failure && {
    type: state.failure.kind,
    title: FAILED,
    text: stoppedText(state.failure.text),
  };
  const { type, title, text } = failed ?? obstacle ?? {};
  if (!text) return null;
  const channel = channelStep(text);
  const last = state.failure ?? set.begun_at ?? '';
  const isSettled = channel !== undefined && settled === last;
  const isLimit = text.endsWith(RAISE_LIMIT);
  return (
    <Alert
      className="alert-line"
      showIcon
      type={isLimit || isSettled ? 'warning' : type}
      title={isSettled ? undefined : title}
      description={
        (isSettled && '图片渠道已保存，可以重试') ||
        (isLimit ? text.slice(0, -RAISE_LIMIT.length).replace(/，$/, '') : text)
      }
      action={
        <div className="controls">
          {isLimit && <RaiseLimit />}
          {channel && !isSettled && (
            <ChannelButton
              own={props.own}
              size="small"
              uiRole="functional"
              icon={null}
              changed={() => settle(last)}
            >
              {channel}
            </ChannelButton>
          )}
          {obstacle?.action ?? (state.failure && beginAgain(props))}
        </div>
      }
    />
  );
}

function obstacleTo(props: SetProps): Obstacle | undefined {
  const { state, set, editor } = props;
  const standing = standingOf(state);
  if (standing === 'confirming') return undefined;
  const tooLittle = lackOfMoney(set);
  if (standing === 'none' && tooLittle) return { type: 'warning', text: tooLittle, action: <RaiseLimit /> };
  if (missingElsewhere(set).length > 0)
    return {
      type: 'warning',
      title: set.input_changed ? CHANGED : undefined,
      text: missingStepText(set, editor.job),
      action: <MissingStep {...props} />,
    };
  if (standing === 'none') return undefined;
  const reason = fitsProduct(set) ? '' : CHANGED;
  if (reason || isUseless(set))
    return {
      type: 'warning',
      title: tooLittle && reason,
      text: tooLittle || reason || '这 10 张图片都不能制作，原因写在每张后面',
      action: <AnotherSet {...props} />,
    };
  return whyStopped(props);
}

/** A model can plan images of which none may be made. Another plan will be a better one. */
function isUseless({ slots }: OneclickSet): boolean {
  return slots.length > 0 && slots.every(({ state }) => state === 'blocked');
}

/** The way out of a set that can't go on. Its images are paid, so the seller can still use them. */
function AnotherSet({ own, state, set }: SetProps) {
  const isSimulated = useSimulation();
  const hasWanted = standingOf(state) === 'images' && set.slots.some(slot => isWanted(slot, state));
  return (
    <>
      {hasWanted && (
        <ActionButton size="small" icon={null} onClick={() => void own.accept()}>
          仍放进商品
        </ActionButton>
      )}
      {lackOfMoney(set) ? (
        <RaiseLimit />
      ) : (
        <>
          <span className="hint">
            {isSimulated
              ? NOTHING_PAID
              : `预计约 ${yuanText(set.estimate_cny)} · 最多花 ${yuanText(mostForNext(state, set))}`}
          </span>
          <ActionButton size="small" uiRole="functional" icon={null} onClick={() => void own.startAnother()}>
            另做一套
          </ActionButton>
        </>
      )}
    </>
  );
}

function whyStopped({ own, state, set }: SetProps): Obstacle | undefined {
  const standing = standingOf(state);
  const { error, error_code = '', recovery_check: unclear, can_retry } = set;
  if (!error || standing === 'accepted') return undefined;
  const isLimitChanged = error_code === 'BUDGET_LIMIT' && !namesLimit(error, set);
  const hasFailed = !isLimitChanged && !ABOUT_COSTS.includes(error_code);
  return {
    type: IN_ORANGE.includes(error_code) ? 'warning' : 'error',
    title: hasFailed ? FAILED : undefined,
    text: isLimitChanged ? '费用上限已经调整，可以接着制作' : stoppedText(error),
    action: unclear ? (
      <ActionButton size="small" uiRole="functional" icon={null} onClick={() => void own.settle()}>
        {unclear.prompt.action}
      </ActionButton>
    ) : (
      // The texts are all there then, and the next step is to confirm them.
      can_retry &&
      standing !== 'texts' && (
        <ActionButton size="small" icon={null} onClick={() => void own.goOn()}>
          {hasFailed ? '重试' : '继续'}
        </ActionButton>
      )
    ),
  };
}

/** Whether the limit that a run has reached is still the same. The seller may have raised it since. */
function namesLimit(error: string, { total_cap_cny, budget_cny }: OneclickSet): boolean {
  return error.includes(`累计上限${total_cap_cny}元`) || error.includes(`本套上限${budget_cny}元`);
}

/** Before there is a set. All other clicks have a button of their own, which is still there. */
function beginAgain({ own, state, set }: SetProps) {
  const isBegin = state.failure?.of === 'recognizing' || (state.failure?.of === 'planning' && !set.set_id);
  return (
    isBegin && (
      <ActionButton size="small" icon={null} onClick={() => void own.start()}>
        重试
      </ActionButton>
    )
  );
}
