import { type RefObject, useCallback, useRef, useState } from 'react';
import type { PageKey } from '../../../contract/pages.ts';
import { LAST_PLAN_PAGE, readStored, writeStored } from '../storage.ts';
import { tellFailure } from '../tell-failure.ts';
import { isPlanPage, workspaceOf } from './navigation.tsx';

/** An adopted product plan on its way to the listing builder. */
export interface PlanHandoff {
  product_plan_id: string;
  frozen_version_id: string;
  target_platform: string;
}

/** Keys that stand for a page without being one. */
const ALIASES = {
  'new-product': 'plan-basic',
  sop: 'plan-basic',
  // What the plan was called before it had sections.
  plan: 'plan-basic',
  commander: 'agent',
} as const satisfies Record<string, PageKey>;

export type Destination = PageKey | keyof typeof ALIASES;

/** Resolves to false when the current page would not let go, else to true. */
export type Navigate = (to: Destination, handoff?: PlanHandoff) => Promise<boolean>;

/** Asked before its workspace is left. Answering false refuses; so does failing, with the reason as a message. */
export type LeaveGuard = () => unknown;

/**
 * Where the workspace on show puts its guard. It alone takes it back, when it goes: it may still be there while the next
 * one is on its way, and the user may come back to it.
 */
export type LeaveGuardSlot = RefObject<LeaveGuard | null>;

/** The current page, and the only way to another one. */
export function useNavigation() {
  const [page, setPage] = useState(startPage);
  const [planHandoff, setPlanHandoff] = useState<PlanHandoff | null>(null);
  const current = useRef(page);
  const leaveGuard: LeaveGuardSlot = useRef(null);
  const requests = useRef(0);

  const navigate = useCallback<Navigate>(async (to, handoff) => {
    const next = to in ALIASES ? ALIASES[to as keyof typeof ALIASES] : (to as PageKey);
    requests.current += 1;
    const request = requests.current;
    if (workspaceOf(next) !== workspaceOf(current.current)) {
      if (leaveGuard.current && !(await letsGo(leaveGuard.current))) return false;
      // Whoever has chosen another page meanwhile goes there, or stays.
      if (request !== requests.current) return false;
    }
    if (next === 'builder') setPlanHandoff(handoff ?? null);
    writeStored(LAST_PLAN_PAGE, isPlanPage(next) ? next : null);
    current.current = next;
    setPage(next);
    return true;
  }, []);

  return { page, planHandoff, leaveGuard, navigate };
}

function startPage(): PageKey {
  const stored = readStored(LAST_PLAN_PAGE);
  if (stored === 'plan') {
    writeStored(LAST_PLAN_PAGE, ALIASES.plan);
    return ALIASES.plan;
  }
  return isPlanPage(stored) ? stored : 'home';
}

async function letsGo(guard: LeaveGuard): Promise<boolean> {
  try {
    return (await guard()) !== false;
  } catch (failure) {
    tellFailure(failure);
    return false;
  }
}
