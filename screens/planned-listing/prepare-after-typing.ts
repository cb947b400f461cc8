import { useEffect, useEffectEvent } from 'react';

/** Several edits that follow each other are prepared once. */
const SETTLED_MS = 400;

/** Goes on by itself as soon as it can. It never does while the seller is in a field: the work would close it. */
export function useGoOn(isDue: boolean, goOn: () => unknown): void {
  const take = useEffectEvent(goOn);
  useEffect(() => {
    if (!isDue) return;
    const timer = setInterval(() => {
      if (!document.activeElement?.matches('input, textarea')) take();
    }, SETTLED_MS);
    return () => clearInterval(timer);
  }, [isDue]);
}
