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

/** Resolves to false when the current page would not let go, else to true. */
export type Navigate = (to: Destination, handoff?: PlanHandoff) => Promise<boolean>;

/** Asked before its workspace is left. Answering false refuses; so does failing, with the reason as a message. */
export type LeaveGuard = () => unknown;

/**
 * Where the workspace on show puts its guard. It alone takes it back, when it goes: it may still be there while the next
 * one is on its way, and the user may come back to it.
 */
export type LeaveGuardSlot = RefObject<LeaveGuard | null>;
