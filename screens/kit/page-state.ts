import { useCallback, useRef, useState } from 'react';

const MOST_KEPT = 16;

/** In the order of the last write. */
const kept = new Map<string, unknown>();

export function readPageState(key: string): unknown {
  return kept.get(key);
}

/**
 * Keeps a value until the window closes, or many others were written. So it isn't for what must not be lost. Undefined removes
 * the value.
 */
export function writePageState(key: string, value?: unknown): void {
  kept.delete(key);
  if (value !== undefined) kept.set(key, value);
  for (const oldest of kept.keys()) {
    if (kept.size <= MOST_KEPT) return;
    kept.delete(oldest);
  }
}

type Next<T> = T | ((previous: T) => T);

/** A state that a page finds again when the user comes back to it. */
export function usePageState<T>(key: string, initial: T | (() => T)): [T, (next: Next<T>) => void] {
  const [value, show] = useState<T>(() => (readPageState(key) as T | undefined) ?? resolve(initial));
  const latest = useRef(value);
  const change = useCallback(
    (next: Next<T>) => {
      const changed = next instanceof Function ? next(latest.current) : next;
      latest.current = changed;
      writePageState(key, changed);
      show(() => changed);
    },
    [key],
  );
  return [value, change];
}

function resolve<T>(initial: T | (() => T)): T {
  return initial instanceof Function ? initial() : initial;
}
