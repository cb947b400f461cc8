import { useState } from 'react';

/** The value that is open or was open last. So a drawer keeps its content while it closes. */
export function useLastOpened<T>(open: T): T {
  const [last, keep] = useState(open);
  if (open && open !== last) keep(open);
  return open || last;
}
