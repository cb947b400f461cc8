/*
 * Turns the stored record of a set into what the seller is shown. Costs are read from the ledger
 * first, then an open question about unclear calls is looked up, and from both follow the error
 * that is displayed and what the seller may do next. Each slot is converted on its own, with its
 * paths made absolute. The line about progress is the stored one while work is going on, and is
 * otherwise derived from the record by stageOf.
 */
import { join } from 'node:path';
import type { ImageProfile } from '../../contract/images/channels.ts';
import {
  isAccepted,
  type OneclickBudget,
  type OneclickSet,
  type OneclickSlot,
} from '../../contract/images/oneclick-set.ts';
import { messageOf } from '../../platform/failure.ts';
import { ESTIMATES } from './costs.ts';
import type { Engine } from './engine.ts';
import { IN_DOUBT } from './failure.ts';
import { NO_COSTS } from './ledger.ts';
import { isCheck, unclearAttempts } from './paid-calls.ts';
import type { SetRecord, SlotRecord } from './set-record.ts';
import { questionAbout } from './unclear-calls.ts';

export type SetView = OneclickSet & { set_id: string };

interface Shown {
  isWorking: boolean;
  caps: Pick<OneclickBudget, 'set_cap_cny' | 'total_cap_cny'>;
  channel?: OneclickBudget['channel'];
}

/** An image can go into the listing as soon as it is there, also when its checks were cut off. */
export function isUsable({ state, image_path }: SlotRecord): boolean {
  // A confirmed sample gets in through "checking": the run operation moves it there from
  // "sample_completed", which doesn't count here.
  return image_path !== '' && (state === 'completed' || state === 'checking');
}

/** The set as the seller sees it. A damaged ledger keeps nobody from looking at what is finished. */
export async function viewSet(
  set: SetRecord,
  { isWorking, caps, channel }: Shown,
  engine: Engine,
): Promise<SetView> {
  const { ledger } = engine;
  const { set_id, status, paused, cancelled, slots, input_digest, budget_cny } = set;
  const canChange = !isWorking && !isAccepted(set);
  let problem = '';
  // With an id these are the costs of one set, without it those of all. When the ledger can't be
  // read, the set falls back to what its own answers say, while the overall sum has no such
  // source.
  const costsOf = (id?: string) =>
    ledger.costs(id).catch(error => {
      problem = messageOf(error);
      return id ? { ...NO_COSTS, spent_cny: knownCosts(set) } : NO_COSTS;
    });
  // Both reads have to be over before the error is chosen below, because a failed one fills in the
  // problem.
  const own = await costsOf(set_id);
  const all = await costsOf();
  const recovery_check = canChange ? await questionAbout(set, engine) : null;
  // A set that has already stopped with this code keeps its own message; otherwise the general one
  // takes precedence over any stored error.
  const isInDoubt = recovery_check && set.error_code !== 'UNKNOWN_OUTCOME';
  // Trouble with the ledger shows up only where the set has no error of its own.
  const error = isInDoubt ? IN_DOUBT : (set.error ?? problem);
  return {
    set_id,
    status,
    paused,
    cancelled,
    input_digest,
    budget_cny,
    stage_text: isWorking ? set.stage_text : stageOf(set),
    ...(error && { error, error_code: isInDoubt ? 'UNKNOWN_OUTCOME' : set.error_code }),
    copy_confirmed: set.copy_confirmed,
    sample_requested: set.sample_requested,
    sample_done: set.sample_done,
    sample_confirmed: set.sample_confirmed,
    ...ESTIMATES,
    ...own,
    ...caps,
    total_cny: all.spent_cny + all.reserved_cny,
    channel,
    working: isWorking,
    begun_at: set.begun_at,
    recovery_check,
    slots: slots.map(slot => viewSlot(slot, set, isWorking, engine)),
    missing: [],
    can_retry: canChange && !recovery_check,
    can_accept: canChange && slots.some(slot => slot.selected && isUsable(slot)),
  };
}

/** What the answers say that they have cost. The ledger knows more, unless it can't be read. */
function knownCosts({ attempts }: SetRecord): number {
  // An answer without a cost counts as 0, so the sum may be too low: 0.2, none and 0.3 give 0.5.
  return attempts.reduce((sum, { result }) => sum + (result?.cost_cny ?? 0), 0);
}

function viewSlot(
  slot: SlotRecord,
  set: SetRecord,
  isWorking: boolean,
  { root, making }: Engine,
): OneclickSlot {
  const { id, order, title, subtitle, labels, state, blocking_reason, review_warning, sha256 } = slot;
  const absolute = (path: string) => (path ? join(root, path) : '');
  // The dash belongs to the match: without it, a slot "1" would also take the attempts of a slot
  // "10".
  const attempts = set.attempts.filter(({ key }) => key.startsWith(`${id}-`));
  return {
    id,
    order,
    title,
    subtitle,
    labels,
    state,
    sha256,
    ...(blocking_reason && { blocking_reason }),
    ...(review_warning && { review_warning }),
    selected: slot.selected && (isUsable(slot) || isWorking),
    working: making.has(slot),
    check_unclear: unclearAttempts({ ...set, attempts }).some(isCheck),
    image_path: absolute(slot.image_path),
    active_version_id: slot.active_version_id,
    versions: slot.versions.map(({ request_id, ...version }) => {
      // The key of the change stays in the record and isn't part of the view.
      return { ...version, image_path: absolute(version.image_path) };
    }),
  };
}

/** How far a set is that rests. */
export function stageOf(set: SetRecord): string {
  // The first case that fits wins, so their order matters: a cancelled set that also has an error
  // is shown as cancelled.
  const { slots, error, cancelled, copy_confirmed, sample_done, sample_confirmed } = set;
  if (isAccepted(set)) return '选中主图已放进商品';
  if (cancelled) return '已取消，已完成图片已保留';
  if (error) return '这次没有做完，做好的图片都保留着';
  // Before the planning there are no slots, and so no texts to confirm.
  if (!copy_confirmed && slots.length > 0) return '文案待确认，请先确认图片文字';
  if (sample_done && !sample_confirmed) return '小样已生成，请核对尺寸后继续整套';
  const states = slots.map(({ state }) => state);
  // One slot in any other state, such as "planned" or "checking", is enough for the set to count
  // as unfinished.
  if (states.length === 0 || states.some(state => state !== 'completed' && state !== 'blocked'))
    return '已暂停，点击继续';
  // Only completed and blocked slots are left here: nine completed and one blocked give the first
  // text.
  return states.includes('blocked')
    ? '能做的图片已生成，请选图后放进商品'
    : '10张图片已生成，请选图后放进商品';
}

/** What the seller reads of the channel that pays. */
export function shownChannel(channel: ImageProfile | undefined): OneclickBudget['channel'] {
  if (!channel) return undefined;
  // Only these fields are passed on, so whatever else a profile holds doesn't reach the view.
  const { id, name, price_note } = channel;
  return { id, name, ...(price_note && { price_note }) };
}
