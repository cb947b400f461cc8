import { useState } from 'react';

/** What is open, or was open last: a drawer keeps its content while it slides out. */
export function useLastOpened<T>(open: T): T {
  const [last, keep] = useState(open);
  if (open && open !== last) keep(open);
  return open || last;
}
