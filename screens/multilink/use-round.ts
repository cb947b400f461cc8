import { createContext, useContext, useSyncExternalStore } from 'react';
import type { MultiLinkPlanState } from '../../contract/rounds/state.ts';
import type { OpenRound, OpenRoundState } from './open-round/index.ts';

/** The round whose links are on screen. */
export const RoundContext = createContext<OpenRound | null>(null);

export function useOpenRound(): OpenRound {
  const round = useContext(RoundContext);
  if (!round) throw new Error('Links are only shown with their round');
  return round;
}

/** A part of what is known. The component is drawn again only when this part is another object. */
export function useRoundState<T>(choose: (state: OpenRoundState) => T): T {
  const round = useOpenRound();
  return useSyncExternalStore(round.subscribe, () => choose(round.state()));
}

/** The same of a round that was read. */
export function useRound<T>(choose: (round: MultiLinkPlanState) => T): T {
  return useRoundState(({ round }) => choose(round as MultiLinkPlanState));
}
