import { useEffect, useRef } from 'react';

/**
 * A control that is disabled while its work runs loses the keyboard focus. It gets it back at the end, unless the user
 * has put it elsewhere. The returned reference takes the way to the control that had the focus when the work began.
 */
export function useFocusReturn(busy: boolean) {
  const focused = useRef<() => HTMLElement | null>(null);
  useEffect(() => {
    if (busy) return;
    if (document.activeElement === document.body) focused.current?.()?.focus({ preventScroll: true });
    focused.current = null;
  }, [busy]);
  return focused;
}
