import type { ReactNode } from 'react';
import { LoadingState } from './empty-and-loading.tsx';
import { FailedNotice, FailedState } from './failed-and-no-match.tsx';

interface Props<T> {
  /** The seller's name for the content. */
  name: string;
  /** The last answer. Undefined or null before the first one. It stays when a later read fails. */
  content?: T | null;
  /** Why the last read has failed. Undefined or empty when it hasn't. */
  failure?: string;
  /** Reads again. */
  read(): unknown;
  /** Draws the content, also when it is empty. */
  children(content: T): ReactNode;
}

/** Shows the content. Before the first answer, it says that the content is being read, or why that has failed. */
export function ReadContent<T>({ name, content, failure, read, children }: Props<T>) {
  if (content === null || content === undefined)
    return failure ? (
      <FailedState title={`没能读到${name}`} reason={failure} retry={read} />
    ) : (
      <LoadingState text={`正在读取${name}…`} />
    );
  return (
    <>
      {children(content)}
      {failure && <FailedNotice title={`${name}暂时没有更新`} reason={failure} retry={read} />}
    </>
  );
}
