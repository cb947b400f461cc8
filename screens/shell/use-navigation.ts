import { useCallback, useDeferredValue, useLayoutEffect, useRef, useState } from 'react';
import type { PageKey } from '../../contract/pages.ts';
import type { Destination, LeaveGuard, LeaveGuardSlot, Navigate, PlanHandoff } from '../kit/navigate.ts';
import { onlyNewest } from '../kit/only-newest.ts';
import { readStored, writeStored } from '../kit/storage.ts';
import { isPlanPage, workspaceOf } from './menu/menu-entries.tsx';

/** The key for the section of the product plan with which the window opens next time. */
const LAST_PLAN_PAGE = 'sop.plan.page';

/** The key for the page on which the seller was last at work on a product. */
export const LAST_WORK = 'shell.work';

/** Other names of pages. */
const ALIASES = {
  'new-product': 'plan-basic',
  sop: 'plan-basic',
  // Earlier versions have stored this, when the plan had no sections.
  plan: 'plan-basic',
  commander: 'agent',
} as const satisfies Partial<Record<Destination, PageKey>>;

/** The current page, and the only function that opens another one. */
export function useNavigation() {
  const [page, setPage] = useState(startPage);
  const [planHandoff, setPlanHandoff] = useState<PlanHandoff | null>(null);
  const current = useRef(page);
  const leaveGuard: LeaveGuardSlot = useRef(null);
  const [requests] = useState(onlyNewest);

  // The old page stays on show until the new one is ready.
  const shownPage = useDeferredValue(page);
  const shown = useRef(page);
  const arrivals = useRef<(() => void)[]>([]);
  const arrive = useCallback(() => {
    for (const arrived of arrivals.current.splice(0)) arrived();
  }, []);
  useLayoutEffect(() => {
    shown.current = shownPage;
    if (shownPage === page) arrive();
  }, [page, shownPage, arrive]);

  const navigate = useCallback<Navigate>(
    async (to, handoff) => {
      const next = to in ALIASES ? ALIASES[to as keyof typeof ALIASES] : (to as PageKey);
      const isNewest = requests.begin();
      if (next !== current.current) {
        const staysInWorkspace = workspaceOf(next) === workspaceOf(current.current);
        const guard = staysInWorkspace ? mayLeaveSection : leaveGuard.current;
        if (guard && !(await letsGo(guard))) return false;
        // The seller has chosen another page meanwhile.
        if (!isNewest()) return false;
      }
      if (next === 'builder') setPlanHandoff(handoff ?? null);
      writeStored(LAST_PLAN_PAGE, isPlanPage(next) ? next : null);
      if (isPlanPage(next) || next === 'builder') writeStored(LAST_WORK, next);
      current.current = next;
      setPage(next);
      // Until then, a button that leads there stays busy, and doesn't become another one under the pointer.
      if (next !== shown.current) await new Promise<void>(resolve => arrivals.current.push(resolve));
      // The seller has come back before another page was ready.
      else arrive();
      return true;
    },
    [arrive],
  );

  return { page, shownPage, planHandoff, leaveGuard, navigate };
}

function startPage(): PageKey {
  const stored = readStored(LAST_PLAN_PAGE);
  if (stored === 'plan') {
    writeStored(LAST_PLAN_PAGE, ALIASES.plan);
    return ALIASES.plan;
  }
  return isPlanPage(stored) ? stored : 'home';
}

/** The workspace keeps everything that was typed in its sections, but no refused text. */
async function mayLeaveSection(): Promise<boolean> {
  const [{ ask }, { mayLeaveTyping }] = await Promise.all([
    import('../kit/actions/ask.tsx'),
    import('../kit/unsaved-texts.ts'),
  ]);
  return mayLeaveTyping(ask);
}

async function letsGo(guard: LeaveGuard): Promise<boolean> {
  try {
    return (await guard()) !== false;
  } catch (failure) {
    const { tellFailure } = await import('../kit/tell-failure.ts');
    tellFailure(failure);
    return false;
  }
}
