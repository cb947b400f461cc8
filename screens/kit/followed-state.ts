/** Has a state that components follow with `useSyncExternalStore(subscribe, state)`. */
export interface Followed<State> {
  state(): State;
  /** Hears of every change. Returns the function that stops listening. */
  subscribe(listener: () => void): () => void;
}

/** A state that only its owner changes. Nobody hears of a change that leaves every part as it was. */
export function followedState<State extends object>(
  opening: State,
): Followed<State> & { change(part: Partial<State>): void } {
  const listeners = new Set<() => void>();
  let state = opening;
  return {
    state: () => state,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    change(part) {
      const keys = Object.keys(part) as (keyof State)[];
      if (keys.every(key => part[key] === state[key])) return;
      state = { ...state, ...part };
      for (const listener of listeners) listener();
    },
  };
}
