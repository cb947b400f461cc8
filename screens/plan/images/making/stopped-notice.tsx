/*
 * Tells the seller why image making has stopped and offers the step that helps. The questions are
 * asked in a fixed order, and the first that applies decides: changed product data, missing data,
 * calls with an unknown end, failed images, and last a pause with an error. Images are found by
 * the label that `pictureState` gives them, so a label changed there has to be changed here too.
 * Only the notice for a pause keeps state of its own, for the channel dialog and what was saved in
 * it.
 */
import { Alert, type AlertProps } from 'antd';
import { useState } from 'react';
import { isDrawnHere, isLost } from '../../../../contract/images/costs.ts';
import type { ConnectorPlanView, ConnectorSlotView } from '../../../../contract/images/making.ts';
import { withParts } from '../../../../contract/images/painted-parts.ts';
import { imageNumbers } from '../../../../contract/images/planned-image.ts';
import { FETCHED_LATER } from '../../../../contract/recognized-messages.ts';
import { ImageChannelDialog } from '../../../image-channels/index.ts';
import { ActionButton, RunButton } from '../../../kit/actions/index.ts';
import { userErrorText } from '../../../kit/error-text.ts';
import type { Navigate } from '../../../kit/navigate.ts';
import { stoppedText } from '../../image-progress.ts';
import { readImageChannels } from '../../usable-channels.ts';
import { channelStep, hostToAllow } from '../channel-step.ts';
import { picturesOf } from '../numbered-pictures.ts';
import { isPart } from './images-to-redo.ts';
import type { ImagePlanView } from './status-of-all-images.ts';
import { isRefused, pictureState } from './status-of-one-image.ts';

interface Props {
  plan: ConnectorPlanView;
  view: ImagePlanView;
  /** The product has changed since the images were ordered. */
  isOutdated: boolean;
  navigate: Navigate;
  /** Shows an image, with what the seller can do about it. */
  open(id: string): void;
  /** Lets the whole set be checked once more. */
  reviewSet(): Promise<void>;
}

/** Why the images aren't being made any more, and what is kept. */
export function StoppedNotice({ plan, view, isOutdated, navigate, open, reviewSet }: Props) {
  const { state, error } = plan;
  // The bar says that they will stop.
  if (state === 'working') return null;
  // Comes before the plan's own state: a plan that is outdated and also uncertain shows only this,
  // because the advice here is to start again.
  if (isOutdated)
    return (
      <Notice title="商品资料有改动" description="请按新资料重新开始做图。没有变化的图片会沿用，不再付费。" />
    );
  // A plan that isn't ready lands here whatever its state is, for example 'paused'. There is one
  // notice for each open point, and none at all if the list is empty.
  if (state === 'needs_review' || !plan.generation_ready)
    return view.pending.map(({ code, slot_id, sku_id, reason, action }) => (
      <Notice
        key={`${code} ${slot_id} ${sku_id} ${reason}`}
        title={reason}
        description={action}
        action={
          <ActionButton size="small" onClick={() => void navigate('plan-basic')}>
            去补资料
          </ActionButton>
        }
      />
    ));
  // Includes the parts that are painted for an image, so that the button can open a part by its
  // own id.
  const all = withParts(plan.slots);
  const firstOf = (state: string) => all.find(slot => pictureState(plan, slot).text === state);
  // An image with an unknown end goes first, then one with an open call, then one that has failed.
  // So an expired image at the front doesn't hide a later one whose charge is unclear.
  const waiting = firstOf('待核对') ?? all.find(({ unsettled }) => unsettled) ?? firstOf('未通过');
  // Without such an image, an unsettled call of the plan itself can only be the check of the whole
  // set, which is allowed again right here. If there is none either, the notice has no button.
  const action = waiting ? (
    <ActionButton size="small" onClick={() => open(waiting.id)}>
      {state === 'uncertain' ? '去核对' : '去处理'}
    </ActionButton>
  ) : (
    plan.unsettled && (
      <RunButton size="small" data-next-place="suite-bar" run={reviewSet}>
        允许再检查
      </RunButton>
    )
  );
  if (state === 'uncertain')
    return <Notice title="生成结果未知，已停止后续调用" description={openText(plan)} action={action} />;
  if (state === 'manual_review')
    return <Notice {...failedTexts(plan, view.counts.completed)} action={action} />;
  // A pause without an error isn't explained, and neither are the states that need no notice, such
  // as 'ready' or 'accepted'.
  if (state !== 'paused' || !error) return null;
  // These images don't get further by continuing: a refused one would be refused again, and an
  // open call needs the seller. A call that is fetched later is left out, because continuing
  // brings its image. If nothing is stuck, `change` is undefined and the button disappears.
  const stuck = all.find(slot => isRefused(slot) || (slot.unsettled && !slot.error.includes(FETCHED_LATER)));
  return <Paused plan={plan} error={error} change={stuck && (() => open(stuck.id))} />;
}

function Notice(texts: Pick<AlertProps, 'title' | 'description' | 'action'>) {
  return <Alert className="alert-line" type="warning" showIcon {...texts} />;
}

/** What nobody knows the end of. */
function openText(plan: ConnectorPlanView): string {
  // Images that haven't arrived go first, since they may have been paid for in vain. Images with
  // an open check aren't mentioned until these are settled.
  const missing = numbersOf(plan, '待核对', ({ asset }) => !asset);
  if (missing) return `第 ${missing} 张可能已经扣费，请先核对。`;
  // Only images that are there can be left now, so it is their check that is open. If there are
  // none, it is that of the whole set.
  const checked = numbersOf(plan, '待核对');
  return `${checked ? `第 ${checked} 张` : '整套图片'}的检查结果未知，可能已经计费。图片都已保留。`;
}

/**
 * `passed` counts whole images, not painted parts, and is compared with the slots of the plan.
 * With 1 of 2 completed the title says 1 passed and 1 failed; with 2 of 2 only the check of the
 * set can have failed.
 */
function failedTexts(plan: ConnectorPlanView, passed: number): { title: string; description: string } {
  const { slots } = plan;
  return {
    title:
      passed < slots.length
        ? `${passed} 成功 · ${slots.length - passed} 未通过`
        : '每张图片都通过了，整套没有通过检查',
    description: failedText(plan, passed > 0),
  };
}

function failedText(plan: ConnectorPlanView, hasPassed: boolean): string {
  const { set_qa, error } = plan;
  const slots = withParts(plan.slots);
  const failed = numbersOf(plan, '未通过');
  // No single image has failed, so the issues of the set's check are the reason. The plan's error
  // stands in when there are none.
  if (!failed)
    return `${set_qa?.issues.join('；') || userErrorText(error)}。允许再检查后，也可以先重做不合适的图片。`;
  const wrong = slots.filter(({ review }) => review?.passed === false);
  // Nothing was made again of those that are drawn here.
  if (slots.some(isLost) || wrong.some(slot => isDrawnHere(slot.production) || isPart(plan, slot)))
    return userErrorText(error);
  // The highest count stands for all failed images: with 1 and 2 repeats, the text says 2.
  const times = Math.max(...wrong.map(({ quality_retries }) => quality_retries));
  return hasPassed
    ? `第 ${failed} 张已重做 ${times} 次。其余图片都已保留。`
    : `都已重做 ${times} 次。点开图片可以看原因。`;
}

/** The numbers of the images that are in a state. */
function numbersOf(
  plan: ConnectorPlanView,
  state: string,
  isMeant = (_: ConnectorSlotView): boolean => true,
): string {
  // A painted part is listed under the number of its image, so an image and its part can both be
  // found with the same number.
  const found = picturesOf(plan.slots).filter(
    ({ picture }) => pictureState(plan, picture).text === state && isMeant(picture),
  );
  // The set drops such repeats before the numbers are joined. 1, 3, 4 and 5 become “1、3至5”.
  return imageNumbers([...new Set(found.map(({ number }) => number))]);
}

interface PausedProps {
  plan: ConnectorPlanView;
  error: string;
  /** Shows an image that only the seller can help. */
  change?(): void;
}

function Paused({ plan, error, change }: PausedProps) {
  const { profile, approved_at: run } = plan;
  const [inDialog, openDialog] = useState(false);
  // The run after which the seller has changed the channel. The next one can be refused again.
  const [settled, settle] = useState<string | null>('');
  // Names the button if the error can be solved in the image channel, and is undefined otherwise.
  // The channel goes before the stuck image, so the two buttons never show together.
  const step = channelStep(error);
  // Saving counts only for the run it followed. When a later run stops with a channel error, its
  // approval time differs and the button is back.
  const isSettled = step !== undefined && settled === run;
  return (
    <>
      <Notice
        title="做图停了下来"
        description={isSettled ? '图片渠道已保存，可以继续做图。' : stoppedText(error)}
        action={
          step
            ? !isSettled && (
                <ActionButton size="small" uiRole="functional" icon={null} onClick={() => openDialog(true)}>
                  {step}
                </ActionButton>
              )
            : change && (
                <ActionButton size="small" onClick={change}>
                  去处理
                </ActionButton>
              )
        }
      />
      <ImageChannelDialog
        open={inDialog}
        stopped={{ id: profile.id, download_host: hostToAllow(error) }}
        onClose={() => openDialog(false)}
        onSaved={() => {
          // Remembers the run first, so the text changes at once. The channels are read again in
          // the background, and nothing here waits for that.
          settle(run);
          void readImageChannels();
        }}
      />
    </>
  );
}
