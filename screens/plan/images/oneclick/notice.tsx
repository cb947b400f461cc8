/*
 * Decides which single message tells the seller why a set doesn't go on, and which buttons stand
 * beside it. The failure of the last click supplies the text ahead of what the set itself says,
 * while the buttons still come from the set's obstacle if there is one. An obstacle is looked for
 * in a fixed order: a new set that can't begin, a changed product, then the error stored in the
 * set. The buttons mostly call the shared OpenSet, whose state leads to the next message.
 */
import { Alert, type AlertProps } from 'antd';
import { type OneclickSet, RAISE_LIMIT } from '../../../../contract/oneclick-set.ts';
import { ActionButton } from '../../../kit/actions/index.ts';
import { channelStep, stoppedText } from '../../image-progress.ts';
import type { Editor } from '../../plan-editor/editor.ts';
import type { OpenSet } from './open-set.ts';
import type { SetState } from './set-state.ts';
import { fitsProduct, moneyForNext, obstacleToSet, standingOf, yuanText } from './standing.ts';
import { ChannelButton, RaiseLimit, WayOut } from './way-out.tsx';

interface Props {
  own: OpenSet;
  state: SetState;
  set: OneclickSet;
  editor: Editor;
}

/** What keeps the images from going on, and the way out. */
interface Obstacle extends Pick<AlertProps, 'type' | 'action'> {
  title?: string;
  /**
   * Without a text no alert is shown, whatever the other members hold.
   */
  text: string;
}

const FAILED = '这次没有完成';
const CHANGED = '商品资料已变化，请核对原图后再开始';
/** Nothing is lost then, or nobody knows. */
const IN_ORANGE = ['BUDGET_LIMIT', 'UNKNOWN_OUTCOME'];

/** One at most. How the last click has failed is newer than what was before. */
export function Notice(props: Props) {
  const { state, set } = props;
  if (state.doing || set.working) return null;
  const obstacle = obstacleTo(props);
  // Replaces type, title and text of the obstacle, but not its action, so the way out remains
  // beside a newer failure.
  const failed = state.failure && { type: state.failure.kind, title: FAILED, text: state.failure.text };
  const { type, title, text } = failed ?? obstacle ?? {};
  if (!text) return null;
  // The contract's fixed ending marks a spending limit. “上限10元，” plus that ending becomes “上限10元”,
  // and RaiseLimit takes the place of the words cut off.
  const isLimit = text.endsWith(RAISE_LIMIT);
  return (
    <Alert
      className="alert-line"
      showIcon
      type={isLimit ? 'warning' : type}
      title={title}
      description={isLimit ? text.slice(0, -RAISE_LIMIT.length).replace(/，$/, '') : text}
      action={
        <div className="controls">
          {isLimit && <RaiseLimit />}
          {obstacle?.action ?? (state.failure && beginAgain(props))}
        </div>
      }
    />
  );
}

function obstacleTo({ own, state, set, editor }: Props): Obstacle | undefined {
  const standing = standingOf(state);
  if (standing === 'confirming') return undefined;
  const isOutdated = standing !== 'none' && !fitsProduct(set);
  // What a new set needs matters only when a new set would be the next step. A set that still fits
  // the product isn't held up by it.
  const text = standing === 'none' || isOutdated ? obstacleToSet(set) : '';
  if (text)
    return {
      type: 'warning',
      title: isOutdated ? CHANGED : undefined,
      text,
      action: <WayOut set={set} editor={editor} />,
    };
  if (isOutdated)
    return {
      type: 'warning',
      text: CHANGED,
      action: (
        <>
          <span className="hint">
            预计约 {yuanText(set.estimate_cny)} · 最多花 {yuanText(moneyForNext(set))}
          </span>
          <ActionButton size="small" uiRole="functional" icon={null} onClick={() => void own.start()}>
            另做一套
          </ActionButton>
        </>
      ),
    };
  const { error, error_code = '', recovery_check: unclear, can_retry } = set;
  // Once the images are accepted, an error left in the set no longer asks anything of the seller.
  if (!error || standing === 'accepted') return undefined;
  const step = channelStep(error);
  // An unclear request comes before a retry: while there is a recovery_check, the seller can
  // settle it but gets no 重试.
  return {
    type: IN_ORANGE.includes(error_code) ? 'warning' : 'error',
    title: FAILED,
    text: stoppedText(error),
    action: unclear ? (
      <ActionButton size="small" uiRole="functional" icon={null} onClick={() => void own.settle()}>
        {unclear.prompt.action}
      </ActionButton>
    ) : (
      can_retry && (
        <>
          {step && (
            <ChannelButton own={own} size="small" icon={null}>
              {step}
            </ChannelButton>
          )}
          <ActionButton size="small" icon={null} onClick={() => void own.goOn()}>
            重试
          </ActionButton>
        </>
      )
    ),
  };
}

/** Before there is a set. All other clicks have a button of their own, which is still there. */
function beginAgain({ own, state, set }: Props) {
  // With a set_id, planning concerns a further set, and no button is added here.
  const isBegin = state.failure?.of === 'recognizing' || (state.failure?.of === 'planning' && !set.set_id);
  return (
    isBegin && (
      <ActionButton size="small" icon={null} onClick={() => void own.start()}>
        重试
      </ActionButton>
    )
  );
}
