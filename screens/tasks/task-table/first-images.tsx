import { createContext, memo, type ReactNode, useContext, useMemo } from 'react';
import type { ProductTaskRow } from '../../../contract/task-phases.ts';
import type { ThumbnailReply } from '../../../contract/tasks.ts';
import { invokeCommand } from '../../kit/command.ts';
import { TaskThumbnail, useTaskThumbnails } from '../../kit/thumbnails.tsx';
import { useBoard, useTaskBoard } from '../use-board.ts';

type FirstImageOf = (row: ProductTaskRow) => ThumbnailReply | undefined;

const FirstImageContext = createContext<FirstImageOf>(() => undefined);

/**
 * Fetches the first images of the products on the current page. When an image arrives, only its own cell is drawn
 * again.
 */
export function FirstImages({ children }: { children: ReactNode }) {
  const { state } = useTaskBoard();
  const taskDate = useBoard(({ taskDate }) => taskDate);
  const pageRows = useBoard(({ pageRows }) => pageRows);
  const rows = useMemo(() => {
    const { products } = state();
    return pageRows.flatMap(id => products[id]?.row ?? []);
  }, [pageRows, state]);
  const firstImageOf = useTaskThumbnails(rows, invokeCommand, `${taskDate}:single`);
  return <FirstImageContext value={firstImageOf}>{children}</FirstImageContext>;
}

export function FirstImage({ row }: { row: ProductTaskRow }) {
  return <Thumbnail image={useContext(FirstImageContext)(row)} />;
}

const Thumbnail = memo(TaskThumbnail);
