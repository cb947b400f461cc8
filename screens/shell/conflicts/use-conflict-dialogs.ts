import { useEffect } from 'react';
import type { SharedDataConflict } from '../../../contract/events.ts';

/** Tells the seller at once when the same product says different things in several places. */
export function useConflictDialogs() {
  useEffect(
    () =>
      window.listingApp.onEvent(async event => {
        if (event.type !== 'shared_data.conflict') return;
        const load = () => import('./shared-data-conflicts.tsx');
        // A second attempt, since nobody else would make one.
        const { openConflictDialog } = await load().catch(load);
        await openConflictDialog(event.conflicts as SharedDataConflict[] | undefined);
      }),
    [],
  );
}
