import type { RefObject } from 'react';
import type { PageKey } from '../../contract/pages.ts';

/** An adopted product plan on its way to the listing builder. */
export interface PlanHandoff {
  product_plan_id: string;
  frozen_version_id: string;
  target_platform: string;
}

/** A page, or an older name for one. */
export type Destination = PageKey | 'sop' | 'plan';

/** Resolves to false when the current page has refused to be left, else to true. */
export type Navigate = (to: Destination, handoff?: PlanHandoff) => Promise<boolean>;

/** Asked before its workspace is left. It refuses with false, or by failing: then the seller reads the reason. */
export type LeaveGuard = () => unknown;

/**
 * Where the workspace on show puts its guard. It removes the guard only when it goes itself: while the next workspace
 * is still loading, the user may come back.
 */
export type LeaveGuardSlot = RefObject<LeaveGuard | null>;
