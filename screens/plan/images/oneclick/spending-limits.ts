import type { OneclickSet } from '../../../../contract/images/oneclick-set.ts';
import { isUnmade } from './set-phases.ts';
import type { SetState } from './set-state.ts';

/** What a set may cost, in yuan, as long as the seller says nothing else. It is also the most before there is a set. */
export const SAMPLE_BUDGET = 6;

/** What can still be spent on the set, in yuan. */
function moneyLeft(set: OneclickSet): number {
  return Math.min(set.budget_cny - set.spent_cny - set.reserved_cny, moneyForNext(set));
}

function moneyForNext({ set_cap_cny, total_cap_cny, total_cny }: OneclickSet, limit = set_cap_cny): number {
  return Math.max(0, Math.min(limit, total_cap_cny - total_cny));
}

/** The most that another set may cost, as the seller wants it. The one that is there can have a limit of its own. */
export function mostForNext({ wishes, budget }: SetState, set: OneclickSet): number {
  return moneyForNext(set, wishes.sample ? (budget ?? SAMPLE_BUDGET) : undefined);
}

export function yuanText(yuan: number): string {
  return `${yuan.toFixed(2)} 元`;
}

/** Empty when there is enough for an image. */
export function lackOfMoney(set: OneclickSet): string {
  const left = moneyForNext(set);
  if (left >= set.redo_cny) return '';
  return `所有套图最多花 ${yuanText(set.total_cap_cny)}，剩下的 ${yuanText(left)}不够做一张图片`;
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
