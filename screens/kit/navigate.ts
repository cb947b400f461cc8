import { type RefObject, useEffect } from 'react';
import type { PageKey } from '../../contract/pages.ts';
import type { JobView } from '../../contract/products/listing-jobs.ts';

/** An adopted product plan on its way to the listing builder. */
export interface PlanHandoff {
  product_plan_id: string;
  frozen_version_id: string;
  target_platform: string;
}

/** Hands over the plan of a product as it is adopted now. */
export function toListing({ id, preparation }: JobView): PlanHandoff {
  const frozen_version_id = preparation?.operation_plan?.adopted_version?.id ?? '';
  return { product_plan_id: id, frozen_version_id, target_platform: '拼多多' };
}

/** A page, or an older name for one. */
export type Destination = PageKey | 'sop' | 'plan';

/** Resolves to true when the page is on show, and to false when the seller stays on the current page. */
export type Navigate = (to: Destination, handoff?: PlanHandoff) => Promise<boolean>;

/**
 * Called before the seller leaves the workspace. When it returns false or fails, the seller stays. The message of a
 * failure is shown.
 */
export type LeaveGuard = () => unknown;

/**
 * The guard of the open workspace. The workspace removes it only when it is closed. While the next workspace is still
 * loading, the seller may come back.
 */
export type LeaveGuardSlot = RefObject<LeaveGuard | null>;

/** For a workspace with edits. While it is open, `mayLeave` guards it. */
export function useLeaveGuard(slot: LeaveGuardSlot, mayLeave: LeaveGuard): void {
  useEffect(() => {
    slot.current = mayLeave;
    return () => {
      slot.current = null;
    };
  }, [slot, mayLeave]);
}
