import { join } from 'node:path';
import { isLost } from '../../contract/images/costs.ts';
import type { ImageAsset } from '../../contract/images/making.ts';
import { partsOf, withParts } from '../../contract/images/painted-parts.ts';
import { currentDigest } from '../../platform/digest.ts';
import { insideFolder, readIfPresent, replaceFile } from '../../platform/files.ts';
import type { Connector } from './connector-options.ts';
import { fileName, ORIGINALS, pathOf } from './image-files.ts';
import { changePictures, hasPassed, isPaidHere, isSettled, isUnanswered } from './image-state.ts';
import type { ConnectorPlan, ConnectorSlot } from './plan-fields.ts';
import { hasOpenEnds, UNKNOWN } from './recover-plan.ts';

/**
 * Takes over what earlier plans of the product have made or paid for the same pictures: one changed SKU doesn't pay for the
 * whole set again. Only the set is checked anew. An open call comes along, so that the seller can settle it here.
 */
export async function takeOverImages(plan: ConnectorPlan, connector: Connector): Promise<ConnectorPlan> {
  const { plans } = connector;
  const others = plans.ofJob(plan.job_id).filter(({ id, state }) => id !== plan.id && state !== 'working');
  const taken = new Map<string, Partial<ConnectorSlot>>();
  for (const slot of plan.slots) {
    const found = isOpen(slot) ? findSame(slot, others) : undefined;
    if (found) taken.set(slot.id, await imageFrom(found, slot, plan, connector));
    // A finished image has its parts from the same place. Others can have been painted for another image.
    const from = found?.slot.asset ? [{ ...found.plan, slots: [found.slot] }] : others;
    for (const part of partsOf(slot).filter(isOpen)) {
      const same = findSame(part, from);
      if (same) taken.set(part.id, await imageFrom(same, part, plan, connector));
    }
  }
  if (taken.size === 0) return plan;
  return plans.change(plan.id, current => {
    const slots = changePictures(current.slots, slot => (isOpen(slot) ? taken.get(slot.id) : undefined));
    return { slots, ...(hasOpenEnds({ ...current, slots }) && { state: 'uncertain', error: UNKNOWN }) };
  });
}

interface Found {
  plan: ConnectorPlan;
  slot: ConnectorSlot;
}

/** Nothing was made or sent for it yet. One that is made again had an image that nobody wants back. */
function isOpen({ state, asset, attempt, quality_retries = 0 }: ConnectorSlot): boolean {
  return state === 'queued' && !asset && !attempt && quality_retries === 0;
}

/**
 * A finished picture counts first, then the last call for one. What has failed its check, or what the seller has sent back, is
 * made anew, although even earlier plans may have it as well.
 */
function findSame({ content_digest }: ConnectorSlot, others: ConnectorPlan[]): Found | undefined {
  const all = others.toReversed().flatMap(plan =>
    withParts(plan.slots)
      .filter(slot => slot.content_digest === content_digest)
      .map(slot => ({ plan, slot })),
  );
  const isUsable = ({ slot }: Found) => slot.asset !== undefined && (!slot.review || hasPassed(slot));
  const refused = all.findIndex(({ slot }) => withParts([slot]).some(wasRefused));
  const same = refused < 0 ? all : all.slice(0, refused + 1);
  const called = same.find(({ slot }) => slot.attempt);
  return same.find(isUsable) ?? (called && mayBePaid(called.slot) ? called : undefined);
}

function wasRefused(slot: ConnectorSlot): boolean {
  return Boolean(slot.quality_retries || (slot.review && !hasPassed(slot)));
}

/** Whether the last call may have cost something, as far as one knows. */
function mayBePaid(slot: ConnectorSlot): boolean {
  return isUnanswered(slot) || isLost(slot) || slot.state === 'received' || isSettled(slot);
}

async function imageFrom(
  { plan, slot }: Found,
  planned: ConnectorSlot,
  { job_id, request_id }: ConnectorPlan,
  connector: Connector,
): Promise<Partial<ConnectorSlot>> {
  const { attempt, asset, reused_from } = slot;
  const origin = { plan_id: plan.id, slot_id: slot.id, attempt_id: attempt?.id ?? null };
  const call: Partial<ConnectorSlot> = {
    state: slot.state,
    attempt,
    error: slot.error,
    // It may have been made again since it was taken over itself.
    reused_from: reused_from && !isPaidHere(slot) ? reused_from : origin,
    prompt_bundle: slot.prompt_bundle,
    base_prompt_bundle: slot.base_prompt_bundle,
    provider_request_id: slot.provider_request_id,
    provider_diagnostic: slot.provider_diagnostic,
    task_id: slot.task_id,
    provider_label_position: slot.provider_label_position,
    made_before: slot.made_before,
  };
  if (!asset) return { ...call, ...(isSettled(slot) && { settled: slot.settled }) };
  const [from, to] = [plan, { job_id, request_id }].map(order =>
    connector.folderOf(order.job_id, order.request_id),
  ) as [string, string];
  const isThere = (await currentDigest(join(from, asset.path), connector.known)) === asset.sha256;
  // The engine still has the paid picture, and the next run fetches it.
  if (!isThere) return attempt ? { ...call, state: 'received' } : {};
  await copyPicture(insideFolder(from, asset.path), insideFolder(to, pathOf(planned)));
  const originalOf = ({ id }: ConnectorSlot) => `${ORIGINALS}/${fileName(id)}.png`;
  await copyPicture(insideFolder(from, originalOf(slot)), insideFolder(to, originalOf(planned)));
  const { kind, order, sku_ids } = planned;
  const own: ImageAsset = { ...asset, order, path: pathOf(planned), ...(kind === 'sku' && { sku_ids }) };
  return {
    ...call,
    asset: own,
    replacement: slot.replacement,
    review: slot.review,
    quality_review_attempt: slot.quality_review_attempt,
    quality_review_attempt_history: slot.quality_review_attempt_history,
    // It is only made again when the seller agrees to that.
    fits_set: hasPassed(slot),
  };
}

async function copyPicture(from: string, to: string): Promise<void> {
  const picture = await readIfPresent(from);
  if (picture) await replaceFile(to, picture);
}
