import { useRef, useState } from 'react';

/** Shows a choice of the seller at once. After the answer, what the offer holds is shown again. */
export function useChoice<T>(value: T, choose: (next: T) => Promise<void>) {
  const [chosen, setChosen] = useState<{ value: T }>();
  const latest = useRef<{ value: T }>(undefined);
  return [
    chosen ? chosen.value : value,
    async (next: T): Promise<void> => {
      const own = { value: next };
      latest.current = own;
      setChosen(own);
      await choose(next);
      if (latest.current === own) setChosen(undefined);
    },
  ] as const;
}
