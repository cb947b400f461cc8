import { join } from 'node:path';
import type { ImageProfile } from '../../contract/image-profiles.ts';
import type { OneclickBudget, OneclickSet, OneclickSlot } from '../../contract/oneclick-set.ts';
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
  total_cap_cny: number;
  channel?: OneclickBudget['channel'];
}

/** An image can go into the listing as soon as it is there, also when its checks were cut off. */
export function isUsable({ state, image_path }: SlotRecord): boolean {
  return image_path !== '' && (state === 'completed' || state === 'checking');
}

/** The set as the seller sees it. A damaged ledger keeps nobody from looking at what is finished. */
export async function viewSet(
  set: SetRecord,
  { isWorking, total_cap_cny, channel }: Shown,
  engine: Engine,
): Promise<SetView> {
  const { ledger } = engine;
  const { set_id, status, stage_text, paused, cancelled, slots, accepted, input_digest, budget_cny } = set;
  let problem = '';
  const costsOf = (id?: string) =>
    ledger.costs(id).catch(error => {
      problem = messageOf(error);
      return NO_COSTS;
    });
  const own = await costsOf(set_id);
  const all = await costsOf();
  const recovery_check = isWorking ? null : await questionAbout(set, engine);
  const isInDoubt = recovery_check && set.error_code !== 'UNKNOWN_OUTCOME';
  const error = isInDoubt ? IN_DOUBT : (set.error ?? problem);
  return {
    ...{ set_id, status, stage_text, paused, cancelled, input_digest, budget_cny },
    ...(error && { error, error_code: isInDoubt ? 'UNKNOWN_OUTCOME' : set.error_code }),
    ...{ copy_confirmed: set.copy_confirmed, sample_requested: set.sample_requested },
    ...{ sample_done: set.sample_done, sample_confirmed: set.sample_confirmed },
    ...{ ...ESTIMATES, ...own },
    ...{ total_cny: all.spent_cny + all.reserved_cny, total_cap_cny, channel },
    ...{ working: isWorking, begun_at: set.begun_at, recovery_check },
    slots: slots.map(slot => viewSlot(slot, set, isWorking, engine)),
    missing: [],
    can_retry: !isWorking && !accepted && !recovery_check,
    can_accept: !isWorking && !accepted && slots.some(slot => slot.selected && isUsable(slot)),
  };
}

function viewSlot(
  slot: SlotRecord,
  set: SetRecord,
  isWorking: boolean,
  { root, making }: Engine,
): OneclickSlot {
  const { id, order, title, subtitle, labels, state, blocking_reason, review_warning, sha256 } = slot;
  const absolute = (path: string) => (path ? join(root, path) : '');
  const attempts = set.attempts.filter(({ key }) => key.startsWith(`${id}-`));
  return {
    ...{ id, order, title, subtitle, labels, state, sha256 },
    ...(blocking_reason && { blocking_reason }),
    ...(review_warning && { review_warning }),
    selected: slot.selected && (isUsable(slot) || isWorking),
    working: making.has(slot),
    check_unclear: unclearAttempts({ ...set, attempts }).some(isCheck),
    image_path: absolute(slot.image_path),
    active_version_id: slot.active_version_id,
    versions: slot.versions.map(({ request_id, ...version }) => {
      return { ...version, image_path: absolute(version.image_path) };
    }),
  };
}

/** What the seller reads of the channel that pays. */
export function shownChannel(channel: ImageProfile | undefined): OneclickBudget['channel'] {
  if (!channel) return undefined;
  const { id, name, price_note } = channel;
  return { id, name, ...(price_note && { price_note }) };
}
