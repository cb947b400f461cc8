import { createContext, useContext, useSyncExternalStore } from 'react';
import type { BoardState, TaskBoard } from './board/index.ts';

/** The board of the page. */
export const BoardContext = createContext<TaskBoard | null>(null);

export function useTaskBoard(): TaskBoard {
  const board = useContext(BoardContext);
  if (!board) throw new Error('Publish tasks are only shown on their page');
  return board;
}

/** A part of the board's state. The component is drawn again only when this part is another object. */
export function useBoard<T>(choose: (state: BoardState) => T): T {
  const board = useTaskBoard();
  return useSyncExternalStore(board.subscribe, () => choose(board.state()));
}
