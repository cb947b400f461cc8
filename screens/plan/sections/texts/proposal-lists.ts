import { useState } from 'react';
import type { ListingText } from './listing-text.ts';

/** Whether the proposals for a text are shown. */
export interface ShownList {
  open: boolean;
  setOpen(open: boolean): void;
  /** The seller has asked for the newest list. */
  ask(): void;
}

/**
 * The lists of proposals as the seller has opened or closed them. A new list is open, but one for a text of the seller's own
 * only when they have asked for it.
 */
export function useProposalLists(): (text: ListingText) => ShownList {
  const [chosen, choose] = useState<Record<string, boolean>>({});
  return ({ skill, proposals: { id, options, isNew }, decided, isOwn }) => {
    // The next decision closes the list.
    const list = `${id} ${decided}`;
    const wanted = isNew && (!isOwn || chosen[skill]);
    return {
      open: options.length > 0 && (chosen[list] ?? wanted ?? false),
      setOpen: open => choose({ ...chosen, [list]: open }),
      ask: () => choose(chosen => ({ ...chosen, [skill]: true })),
    };
  };
}
