import type { OneclickSet, OneclickSlot } from '../../../../contract/oneclick-set.ts';
import type { PlanStage } from '../../../../contract/product-plan.ts';
import type { SetState, TypedCopy } from './set-state.ts';

/** How far the one-click images of a product are. */
export type Standing =
  | 'none'
  | 'recognizing'
  /** The seller confirms what the photos show. */
  | 'confirming'
  /** The texts are written. */
  | 'planning'
  /** That has stopped. */
  | 'unplanned'
  /** The seller reads the texts. */
  | 'texts'
  | 'images'
  | 'accepted';

export function standingOf({ set, doing, isConfirming }: SetState): Standing {
  if (doing === 'recognizing') return 'recognizing';
  if (isConfirming) return 'confirming';
  // The host may still answer with the set before.
  if (doing === 'planning' && !set?.working) return 'planning';
  if (!set?.set_id) return 'none';
  if (isAccepted(set)) return 'accepted';
  if (set.slots.length === 0) return set.working ? 'planning' : 'unplanned';
  return set.copy_confirmed ? 'images' : 'texts';
}

/** The texts on an image, as the seller has changed them. */
export function textsOn(
  { id, title, subtitle }: OneclickSlot,
  { copy }: Pick<SetState, 'copy'>,
): Required<TypedCopy> {
  return { title, subtitle, ...copy[id] };
}

/** Whether the seller has changed texts that no image has yet. */
export function hasTypedTexts(state: SetState): boolean {
  const { set } = state;
  if (!set || standingOf(state) !== 'texts') return false;
  return set.slots.some(slot => {
    const { title, subtitle } = textsOn(slot, state);
    return title !== slot.title || subtitle !== slot.subtitle;
  });
}

/** Whether the section with the one-click images is open on the page, and the planned images are one line. */
export function isOneclickOpen(state: SetState): boolean {
  if (state.opened) return state.opened === 'oneclick';
  return !['none', 'accepted'].includes(standingOf(state));
}

/** Something is being recognised, written, made or changed. The seller can do something else. */
export function isAtWork(state: SetState): boolean {
  return ['recognizing', 'planning'].includes(standingOf(state)) || state.set?.working === true;
}

/** Whether the seller can settle how a set is made: the next one, or what is left of this one. */
export function hasSettings(state: SetState): boolean {
  return !isAtWork(state) && !['confirming', 'accepted'].includes(standingOf(state));
}

/** What the images of the product are to the seller because of them. Undefined when they say nothing about that. */
export function stageOf(state: SetState): PlanStage | undefined {
  if (['none', 'accepted'].includes(standingOf(state))) return undefined;
  return isAtWork(state) ? '处理中' : '需要处理';
}

/** What the seller has to settle elsewhere before a set can begin. */
export function missingElsewhere({ missing }: OneclickSet): OneclickSet['missing'] {
  return missing.filter(({ target }) => target !== 'plan-images');
}

/** What a label explains in brackets stands where the seller settles it. */
export function missingText(missing: OneclickSet['missing']): string {
  return `先补齐资料：${missing.map(({ label }) => label.replace(/（.*）$/, '')).join('、')}`;
}

/** Why no other set can begin. Empty when one can. Nobody should settle anything for a set that nobody can pay. */
export function obstacleToSet(set: OneclickSet): string {
  const missing = missingElsewhere(set);
  return lackOfMoney(set) || (missing.length > 0 ? missingText(missing) : '');
}

/** Empty when there is enough for an image. */
export function lackOfMoney(set: OneclickSet): string {
  const left = moneyForNext(set);
  if (left >= set.redo_cny) return '';
  return `所有套图最多花 ${yuanText(set.total_cap_cny)}，剩下的 ${yuanText(left)}不够做一张图片`;
}

/** Whether the seller still has to confirm what the photos show. */
export function needsPhotoFacts({ missing }: OneclickSet): boolean {
  return missing.some(({ target }) => target === 'plan-images');
}

/** The listing has its images. */
export function isAccepted({ status }: OneclickSet): boolean {
  return status === '已完成';
}

/** Otherwise the set can only be looked at. */
export function fitsProduct({ input_changed, missing }: OneclickSet): boolean {
  return !input_changed && missing.length === 0;
}

/** The image is there, so the seller can want it, also when its check was cut off. */
export function isFinished({ state, image_path, working }: OneclickSlot): boolean {
  return Boolean(image_path) && (state === 'completed' || state === 'checking') && !working;
}

/** How many images are there that would be lost with the set. */
export function countUnlisted(set: OneclickSet): number {
  return isAccepted(set) ? 0 : set.slots.filter(isFinished).length;
}

/** The next run makes or checks it. */
export function isUnfinished({ state }: OneclickSlot): boolean {
  return state !== 'completed' && state !== 'blocked';
}

/** The next run makes it, which costs much more than a check. */
export function isUnmade(slot: OneclickSlot): boolean {
  return isUnfinished(slot) && !slot.image_path;
}

/** A single image is being changed. That is done in a minute. */
export function isEditing({ working, status }: OneclickSet): boolean {
  return working === true && status === '等你确认';
}

/** One image is there, and the seller judges it before the others are made. */
export function awaitsSample({ sample_requested, sample_done, sample_confirmed }: OneclickSet): boolean {
  return sample_requested === true && sample_done === true && !sample_confirmed;
}

/** Whether the seller wants an image in the listing. Only a finished one can get there. */
export function isWanted(slot: OneclickSlot, { choices }: Pick<SetState, 'choices'>): boolean {
  return isFinished(slot) && (choices[slot.id]?.selected ?? slot.selected);
}

/** Whether the seller can decide about each image. */
export function canChoose(set: OneclickSet): boolean {
  return !set.working && !isAccepted(set) && fitsProduct(set) && !awaitsSample(set);
}

/** Whether images can be made again. The run for it makes all that aren't there, which would cost more than is said. */
export function canRedo(set: OneclickSet): boolean {
  return canPay(set, set.redo_cny) && !set.slots.some(isUnmade);
}

/** Whether a part of an image can be changed. */
export function canEdit(set: OneclickSet): boolean {
  return canPay(set, set.edit_cny);
}

/** Nothing new is asked for as long as nobody knows what was paid. */
function canPay(set: OneclickSet, yuan: number): boolean {
  return !set.recovery_check && moneyLeft(set) >= yuan;
}

/** What can still be spent on the set, in yuan. */
export function moneyLeft(set: OneclickSet): number {
  return Math.min(set.budget_cny - set.spent_cny - set.reserved_cny, moneyForNext(set));
}

/** The most that another set may cost. */
export function moneyForNext(
  { budget_cny, total_cap_cny, total_cny }: OneclickSet,
  limit = budget_cny,
): number {
  return Math.max(0, Math.min(limit, total_cap_cny - total_cny));
}

export function yuanText(yuan: number): string {
  return `${yuan.toFixed(2)} 元`;
}
