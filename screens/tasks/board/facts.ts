import { followedState } from '../../kit/followed-state.ts';
import { keepEqual } from '../../kit/keep-equal.ts';
import { boardState } from './compute-state.ts';
import { fittingChoices } from './kept-selection.ts';
import type { BoardFacts } from './state.ts';

export type FactStore = ReturnType<typeof createFactStore>;

/** Holds the facts and everything that is computed from them. `change` is the only way to change one. */
export function createFactStore(opening: BoardFacts) {
  const shown = followedState(boardState(opening));
  let facts = opening;

  return {
    ...shown,
    change(changes: Partial<BoardFacts>): void {
      facts = keepEqual(facts, { ...facts, ...changes });
      let next = boardState(facts);
      // Something that the seller has chosen may not exist any more.
      for (let fitting = fittingChoices(next); fitting !== null; fitting = fittingChoices(next)) {
        facts = { ...facts, ...fitting };
        next = boardState(facts);
      }
      shown.change(keepEqual(shown.state(), next));
    },
  };
}
