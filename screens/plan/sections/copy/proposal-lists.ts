import { useState } from 'react';
import type { ListingText } from './listing-text.ts';

/** Whether the proposals for a text are shown. */
export interface ShownList {
  open: boolean;
  setOpen(open: boolean): void;
}

/** The lists of proposals as the seller has opened or closed them. A new list is open. */
export function useProposalLists(): (text: ListingText) => ShownList {
  const [chosen, choose] = useState<Record<string, boolean>>({});
  return ({ proposals: { id, options, isNew }, decided }) => {
    // The next decision closes the list.
    const list = `${id} ${decided}`;
    return {
      open: options.length > 0 && (chosen[list] ?? isNew),
      setOpen: open => choose({ ...chosen, [list]: open }),
    };
  };
}
