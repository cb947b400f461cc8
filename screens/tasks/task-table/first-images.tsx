/*
 * Hands the rows of the current page to FirstImages, with a scope key made from the task date.
 */
import { type ReactNode, useMemo } from 'react';
import { FirstImages } from '../../kit/first-images.tsx';
import { useBoard, useTaskBoard } from '../use-board.ts';

/** The first images of the products on the current page. */
export function FirstImagesOfPage({ children }: { children: ReactNode }) {
  const { state } = useTaskBoard();
  const taskDate = useBoard(({ taskDate }) => taskDate);
  const pageRows = useBoard(({ pageRows }) => pageRows);
  // Reads products without subscribing, so new rows arrive when pageRows changes. An id without a
  // product is dropped.
  const rows = useMemo(() => {
    const { products } = state();
    return pageRows.flatMap(id => products[id]?.row ?? []);
  }, [pageRows, state]);
  return (
    <FirstImages rows={rows} scopeKey={`${taskDate}:single`}>
      {children}
    </FirstImages>
  );
}
