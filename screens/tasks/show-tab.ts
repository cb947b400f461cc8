import { flushSync } from 'react-dom';
import type { TaskBoard, TaskTab } from './board/index.ts';

/** For a button that leads to the other tab. It is out of sight then, so the seller goes on at the tab. */
export function showTab(board: TaskBoard, tab: TaskTab): void {
  flushSync(() => board.change({ detailsRecordId: '', tab }));
  document.querySelector<HTMLElement>('.task-tabs [aria-selected=true]')?.focus();
}
