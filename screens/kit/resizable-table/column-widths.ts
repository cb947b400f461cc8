import { useCallback, useRef, useState } from 'react';
import { parseStored, readStored, writeStored } from '../storage.ts';

const WIDEST = 4000;

export interface ColumnWidths {
  widths: readonly number[];
  /** Changes the width of a column, within its limits. */
  resize: (column: number, width: number) => void;
  /** Stores the user's widths on this computer. */
  save: () => void;
  /** Removes the user's widths. The columns then share the available width again. */
  reset: () => void;
}

/** The column widths that the user has chosen. Without them, the columns share the available width. */
export function useColumnWidths(
  storageKey: string,
  defaults: readonly number[],
  minimums: readonly number[],
  available: number,
): ColumnWidths {
  const [own, setOwn] = useState(() => parseStored(readStored(storageKey)));
  // The newest widths, also before the table was drawn with them.
  const latest = useRef(own);
  const widths = fits(own, minimums) ? own : scaleColumnWidths(defaults, minimums, available);

  const change = (next: unknown) => {
    latest.current = next;
    setOwn(next);
  };
  return {
    widths,
    resize(column, width) {
      const current = fits(latest.current, minimums) ? latest.current : widths;
      const bounded = Math.min(Math.max(width, minimums[column] ?? 0), WIDEST);
      if (bounded !== current[column]) change(current.with(column, bounded));
    },
    save() {
      if (fits(latest.current, minimums)) writeStored(storageKey, JSON.stringify(latest.current));
    },
    reset: useCallback(() => {
      writeStored(storageKey, null);
      latest.current = null;
      setOwn(null);
    }, [storageKey]),
  };
}

/** Every column gets its minimum and a share of what is left, in proportion to the defaults. */
export function scaleColumnWidths(
  defaults: readonly number[],
  minimums: readonly number[],
  available: number,
): number[] {
  const total = sum(defaults);
  const least = sum(minimums);
  const spare = Math.max(available || total, least) - least;
  return minimums.map((minimum, column) => minimum + (spare * (defaults[column] ?? 0)) / total);
}

export function sum(widths: readonly number[]): number {
  return widths.reduce((total, width) => total + width, 0);
}

function fits(widths: unknown, minimums: readonly number[]): widths is readonly number[] {
  if (!Array.isArray(widths) || widths.length !== minimums.length) return false;
  return minimums.every((minimum, column) => {
    const width: unknown = widths[column];
    return typeof width === 'number' && width >= minimum && width <= WIDEST;
  });
}
