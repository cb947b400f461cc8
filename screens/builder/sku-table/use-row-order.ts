import { type FocusEvent, useLayoutEffect, useRef, useState } from 'react';
import { type GroupedRow, keptGroups, type RowGroup, sortedGroups } from './row-order.ts';

/**
 * The order of the table. It is made when a draft is opened, and again for a whole new set of rows. Otherwise all rows stay
 * where they are.
 */
export function useRowGroups(draft: string, rows: GroupedRow[]) {
  const [entered, setEntered] = useState(false);
  const shown = useRef({ draft, groups: [] as RowGroup[] });
  const before = shown.current.draft === draft ? shown.current.groups : [];
  const known = new Set(before.flat());
  const isKept = rows.some(({ id }) => known.has(id));
  const groups = isKept ? keptGroups(before, rows, !entered) : sortedGroups(rows);
  useLayoutEffect(() => {
    shown.current = { draft, groups };
  });

  const area = {
    onFocus: () => setEntered(true),
    onBlur: ({ currentTarget, target, relatedTarget }: FocusEvent) => {
      // When the seller only switches to another window, the field keeps the focus.
      if (!currentTarget.contains(relatedTarget) && document.activeElement !== target) setEntered(false);
    },
  };
  const ids = new Set(rows.map(({ id }) => id));
  const present = groups.map(group => group.filter(id => ids.has(id))).filter(group => group.length > 0);
  return { groups: present, area };
}
