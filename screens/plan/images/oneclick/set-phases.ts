import { isAccepted, type OneclickSet, type OneclickSlot } from '../../../../contract/images/oneclick-set.ts';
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

/** What waits for the seller there. Finished images that nobody uses would have been paid for in vain. */
export function openStep(state: SetState): string | undefined {
  const { set } = state;
  const standing = standingOf(state);
  if (isAtWork(state) || ['none', 'accepted'].includes(standing)) return undefined;
  const unlisted = set ? countUnlisted(set) : 0;
  if (unlisted > 0) return unlistedText(unlisted);
  const isGivenUp = set?.cancelled && standing !== 'confirming';
  return isGivenUp ? undefined : '一键主图等你确认';
}

export function unlistedText(images: number): string {
  return `${images} 张一键主图做好了，还没有放进商品`;
}

/** Otherwise the set can only be looked at. */
export function fitsProduct({ input_changed, missing }: OneclickSet): boolean {
  return !input_changed && missing.length === 0;
}

/** A single image is being changed. That is done in a minute. */
export function isEditing({ working, status }: OneclickSet): boolean {
  return working === true && status === '等你确认';
}

/** One image is there, and the seller judges it before the others are made. */
export function awaitsSample({ sample_requested, sample_done, sample_confirmed }: OneclickSet): boolean {
  return sample_requested === true && sample_done === true && !sample_confirmed;
}

/** Whether the seller can decide about each image. */
export function canChoose(set: OneclickSet): boolean {
  return !set.working && !isAccepted(set) && fitsProduct(set) && !awaitsSample(set);
}

/** How many images are there that would be lost with the set. */
export function countUnlisted(set: OneclickSet): number {
  return isAccepted(set) ? 0 : set.slots.filter(isFinished).length;
}

/** The image is there, so the seller can want it, also when its check was cut off. */
export function isFinished({ state, image_path, working }: OneclickSlot): boolean {
  return Boolean(image_path) && (state === 'completed' || state === 'checking') && !working;
}

/** The next run makes or checks it. */
export function isUnfinished({ state }: OneclickSlot): boolean {
  return state !== 'completed' && state !== 'blocked';
}

/** The next run makes it, which costs much more than a check. */
export function isUnmade(slot: OneclickSlot): boolean {
  return isUnfinished(slot) && !slot.image_path;
}

/** Whether the seller wants an image in the listing. Only a finished one can get there. */
export function isWanted(slot: OneclickSlot, { choices }: Pick<SetState, 'choices'>): boolean {
  return isFinished(slot) && (choices[slot.id]?.selected ?? slot.selected);
}
