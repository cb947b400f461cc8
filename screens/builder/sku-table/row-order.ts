/** What the order of the table depends on. */
export interface GroupedRow {
  id: string;
  /** As it is shown. */
  value1: string;
  /** Why the row needs a look; empty when it doesn't. */
  issues: string;
}

/** The ids of the rows that share a cell in the first column. */
export type RowGroup = string[];

/** Puts rows with the same first value together, and groups with issues first. */
export function sortedGroups(rows: GroupedRow[]): RowGroup[] {
  const groups = [
    ...Map.groupBy(rows, ({ id, value1 }) => (value1 ? `value ${value1}` : `id ${id}`)).values(),
  ];
  const [withIssues, others] = [true, false].map(wanted =>
    groups.filter(group => group.some(({ issues }) => issues !== '') === wanted),
  );
  return [...(withIssues ?? []), ...(others ?? [])].map(group => group.map(({ id }) => id));
}

/**
 * Keeps the rows in their order: who fills in one must not find another in its place. New rows come at the end, and removed ones
 * keep their places for when they come back. A group is split when its values are no longer the same, because one cell can't
 * show two values. Neighbours share a cell again only with `mayJoin`: the seller may be typing in one of theirs.
 */
export function keptGroups(before: RowGroup[], rows: GroupedRow[], mayJoin: boolean): RowGroup[] {
  const values = new Map(rows.map(({ id, value1 }) => [id, value1]));
  const known = new Set(before.flat());
  const added = rows.filter(({ id }) => !known.has(id)).map(({ id }) => [id]);
  const kept: { ids: RowGroup; value?: string }[] = [];
  for (const group of [...before, ...added]) {
    for (const [place, id] of group.entries()) {
      const value = values.get(id);
      const last = place > 0 || mayJoin ? kept.at(-1) : undefined;
      const isRemoved = value === undefined || last?.value === undefined;
      if (last && (isRemoved || (value && value === last.value))) {
        last.ids.push(id);
        last.value ??= value;
      } else {
        kept.push({ ids: [id], value });
      }
    }
  }
  return kept.map(({ ids }) => ids);
}
