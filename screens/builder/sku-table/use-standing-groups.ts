import { type FocusEvent, useLayoutEffect, useRef, useState } from 'react';
import { type GroupedRow, type RowGroup, settledGroups, standingGroups } from './row-groups.ts';

/** The order of the table. Nothing moves while the seller is in the area; once they leave it, the order is settled anew. */
export function useStandingGroups(draft: string, rows: GroupedRow[]) {
  const [entered, setEntered] = useState(false);
  const shown = useRef({ draft, groups: [] as RowGroup[] });
  const stands = entered && shown.current.draft === draft;
  const groups = stands ? standingGroups(shown.current.groups, rows) : settledGroups(rows);
  useLayoutEffect(() => {
    shown.current = { draft, groups };
  });

  const area = {
    onFocus: () => setEntered(true),
    onBlur: ({ currentTarget, target, relatedTarget }: FocusEvent) => {
      // With another window in front, the cursor still stands in its field.
      if (!currentTarget.contains(relatedTarget) && document.activeElement !== target) setEntered(false);
    },
  };
  return { groups, area };
}
