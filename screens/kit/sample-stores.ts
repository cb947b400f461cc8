import { useEffect, useSyncExternalStore } from 'react';
import { SIDECAR_ENDED } from '../../contract/recognized-messages.ts';
import { invokeInBackground } from './command.ts';
import { followedState } from './followed-state.ts';
import { failureText } from './ui-report.ts';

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
  let failures = 0;
  for (let pauseMs = 1000; failures < 2; pauseMs *= 2) {
    try {
      const answer = await invokeInBackground('stores.samples');
      known.change({ samples: answer?.samples === true });
      return;
    } catch (failure) {
      // A sidecar that has ended says nothing about the stores. It is started again with the next question.
      if (failureText(failure).includes(SIDECAR_ENDED)) await new Promise(end => setTimeout(end, pauseMs));
      else failures += 1;
    }
  }
  // The next page asks again: the answers may only have been late.
  asked = false;
  known.change({ samples: false });
}
