import { createContext, memo, type ReactNode, useContext } from 'react';
import type { ThumbnailReply } from '../../contract/tasks.ts';
import { invokeCommand } from './command.ts';
import { TaskThumbnail, type ThumbnailRow, useTaskThumbnails } from './thumbnails.tsx';

type FirstImageOf = (row: ThumbnailRow) => ThumbnailReply | undefined;

const FirstImageContext = createContext<FirstImageOf>(() => undefined);

interface Props {
  rows: readonly ThumbnailRow[];
  /** Begins with the publish date. */
  scopeKey: string;
  children: ReactNode;
}

/** Fetches the first images of the products in a table. When an image arrives, only its own cell is drawn again. */
export function FirstImages({ rows, scopeKey, children }: Props) {
  const firstImageOf = useTaskThumbnails(rows, invokeCommand, scopeKey);
  return <FirstImageContext value={firstImageOf}>{children}</FirstImageContext>;
}

export function FirstImage({ row }: { row: ThumbnailRow }) {
  return <Thumbnail image={useContext(FirstImageContext)(row)} />;
}

const Thumbnail = memo(TaskThumbnail);
