import { followedState } from '../../kit/followed-state.ts';
import { keepEqual } from '../../kit/keep-equal.ts';
import { boardState } from './derived.ts';
import type { BoardFacts, BoardState } from './state.ts';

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

/** Removes everything that doesn't exist any more from the seller's choices. Null when everything still exists. */
function fittingChoices(state: BoardState): Partial<BoardFacts> | null {
  const { taskRows, selectedRecordIds, visibleRows, currentPage } = state;
  if (taskRows && !state.taskListBusy && !state.anyExecutionLive) {
    const shown = new Set(visibleRows);
    const selected = selectedRecordIds.filter(id => shown.has(id));
    if (selected.length < selectedRecordIds.length) return { selectedRecordIds: selected };
  }
  const lastPage = Math.max(1, Math.ceil(visibleRows.length / state.pageSize));
  return currentPage > lastPage ? { currentPage: lastPage } : null;
}
