import { type FocusEvent, useLayoutEffect, useRef, useState } from 'react';
import { type GroupedRow, keptGroups, type RowGroup, sortedGroups } from './row-groups.ts';

/** The order of the table. It stays while the seller works in the area, and is made new when they leave it. */
export function useRowGroups(draft: string, rows: GroupedRow[]) {
  const [entered, setEntered] = useState(false);
  const shown = useRef({ draft, groups: [] as RowGroup[] });
  const isKept = entered && shown.current.draft === draft;
  const groups = isKept ? keptGroups(shown.current.groups, rows) : sortedGroups(rows);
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
  return { groups, area };
}
