/** An object with a state. Components follow it with `useSyncExternalStore(subscribe, state)`. */
export interface Followed<State> {
  state(): State;
  /** The listener is called after every change. Returns the function that removes it. */
  subscribe(listener: () => void): () => void;
}

/** A state that only its owner can change. When all its parts stay the same, no listener is called. */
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
