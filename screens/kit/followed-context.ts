import { createContext, useContext, useSyncExternalStore } from 'react';
import type { Followed } from './followed-state.ts';

/**
 * For a page whose state doesn't depend on React: the context in which its components find the object with the state, a hook for
 * this object, and one for a part of its state. `missing` says what is wrong when there is none.
 */
export function followedContext<Owner extends Followed<unknown>>(missing: string) {
  type State = ReturnType<Owner['state']>;
  const Context = createContext<Owner | null>(null);

  function useOwner(): Owner {
    const owner = useContext(Context);
    if (!owner) throw new Error(missing);
    return owner;
  }

  /** The component is drawn again only when the chosen part is another object. */
  function usePart<T>(choose: (state: State) => T): T {
    const { subscribe, state } = useOwner();
    return useSyncExternalStore(subscribe, () => choose(state() as State));
  }

  return [Context, useOwner, usePart] as const;
}
