import { type ListedRow, specAt } from '../../../contract/sourcing/preview.ts';

/** A value of a spec, with the rows that have it. */
export interface SpecValue {
  value: string;
  keys: string[];
}

/** The values of each spec of an offer, in the order of its rows. */
export function specValues(rows: ListedRow[]): SpecValue[][] {
  const levels = Math.max(0, ...rows.map(({ source_specs }) => source_specs.length));
  return Array.from({ length: levels }, (_, level) => {
    const keys = Map.groupBy(rows, row => specAt(row, level));
    keys.delete('');
    return [...keys].map(([value, rows]) => ({ value, keys: rows.map(row => row.row_key) }));
  });
}
