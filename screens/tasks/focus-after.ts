import { useEffect, useState } from 'react';

/** Gives the focus back to where it was before a dialog that is taken away as soon as it closes. */
export function useFocusAfter(): void {
  const [before] = useState(() => document.activeElement);
  useEffect(
    () => () => {
      if (before instanceof HTMLElement) before.focus();
    },
    [before],
  );
}
