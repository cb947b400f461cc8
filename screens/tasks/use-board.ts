import { followedContext } from '../kit/followed-context.ts';
import type { TaskBoard } from './board/index.ts';

/** The board of the page. */
export const [BoardContext, useTaskBoard, useBoard] = followedContext<TaskBoard>(
  'Publish tasks are only shown on their page',
);
