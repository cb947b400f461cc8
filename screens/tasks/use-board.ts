import { createContext, useContext, useSyncExternalStore } from 'react';
import type { BoardState, TaskBoard } from './board/index.ts';

/** The board of the page around. */
export const BoardContext = createContext<TaskBoard | null>(null);

export function useTaskBoard(): TaskBoard {
  const board = useContext(BoardContext);
  if (!board) throw new Error('Publish tasks are only shown on their page');
  return board;
}

/** A part of what the board shows. A component draws anew only when the part that it chose is another object. */
export function useBoard<T>(choose: (state: BoardState) => T): T {
  const board = useTaskBoard();
  return useSyncExternalStore(board.subscribe, () => choose(board.state()));
}
