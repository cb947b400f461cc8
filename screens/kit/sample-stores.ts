import { useEffect, useSyncExternalStore } from 'react';
import { invokeInBackground } from './command.ts';
import { followedState } from './followed-state.ts';
import { READ_LIMIT } from './time-limit.ts';

const known = followedState<{ samples?: boolean }>({});
let asked = false;

/**
 * Whether the seller's stores are only examples. Undefined until the sidecar has said so. One that doesn't know the question
 * has real stores.
 */
export function useSampleStores(): boolean | undefined {
  useEffect(() => {
    if (!asked) void ask();
  }, []);
  return useSyncExternalStore(known.subscribe, known.state).samples;
}

async function ask(): Promise<void> {
  asked = true;
  try {
    const answer = await invokeInBackground('stores.samples', {}, READ_LIMIT);
    known.change({ samples: answer?.samples === true });
  } catch {
    // The next page asks again: the answer may only have been late.
    asked = false;
    known.change({ samples: false });
  }
}
