import type { MultiLinkPlanState } from '../../contract/rounds/state.ts';
import { followedContext } from '../kit/followed-context.ts';
import type { OpenRound } from './open-round/index.ts';

/** The round whose links are on screen. */
export const [RoundContext, useOpenRound, useRoundState] = followedContext<OpenRound>(
  'Links are only shown with their round',
);

/** A part of a round that was read. */
export function useRound<T>(choose: (round: MultiLinkPlanState) => T): T {
  return useRoundState(({ round }) => choose(round as MultiLinkPlanState));
}
