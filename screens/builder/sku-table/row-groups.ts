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

/** Rows with the same first value stand together. Groups with issues come first. */
export function settledGroups(rows: GroupedRow[]): RowGroup[] {
  const groups = [
    ...Map.groupBy(rows, ({ id, value1 }) => (value1 ? `value ${value1}` : `id ${id}`)).values(),
  ];
  const [faulty, sound] = [true, false].map(wanted =>
    groups.filter(group => group.some(({ issues }) => issues !== '') === wanted),
  );
  return [...(faulty ?? []), ...(sound ?? [])].map(group => group.map(({ id }) => id));
}

/**
 * The groups as they stood before, so that nothing moves while the seller works on a row. New rows stand at the end,
 * and a group whose values came to differ is parted: one cell never speaks for two values.
 */
export function standingGroups(before: RowGroup[], rows: GroupedRow[]): RowGroup[] {
  const values = new Map(rows.map(({ id, value1 }) => [id, value1]));
  const known = new Set(before.flat());
  const added = rows.filter(({ id }) => !known.has(id)).map(({ id }) => [id]);
  const standing = before.flatMap(group => {
    const parts: RowGroup[] = [];
    for (const id of group.filter(id => values.has(id))) {
      const part = parts.at(-1);
      const value = values.get(id);
      if (part && value && values.get(part[0] ?? '') === value) part.push(id);
      else parts.push([id]);
    }
    return parts;
  });
  return [...standing, ...added];
}
