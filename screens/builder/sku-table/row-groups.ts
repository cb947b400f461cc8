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
 * Keeps the groups in their order, so that nothing moves while the seller works on a row. New rows come at the end. A
 * group is split when its values are no longer the same, because one cell can't show two values.
 */
export function keptGroups(before: RowGroup[], rows: GroupedRow[]): RowGroup[] {
  const values = new Map(rows.map(({ id, value1 }) => [id, value1]));
  const known = new Set(before.flat());
  const added = rows.filter(({ id }) => !known.has(id)).map(({ id }) => [id]);
  const kept = before.flatMap(group => {
    const parts: RowGroup[] = [];
    for (const id of group.filter(id => values.has(id))) {
      const part = parts.at(-1);
      const value = values.get(id);
      if (part && value && values.get(part[0] ?? '') === value) part.push(id);
      else parts.push([id]);
    }
    return parts;
  });
  return [...kept, ...added];
}
