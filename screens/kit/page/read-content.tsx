import type { ReactNode } from 'react';
import { LoadingState } from './states.tsx';
import { FailedNotice, FailedState } from './states-with-button.tsx';

interface Props<T> {
  /** What is read, as the seller calls it. */
  name: string;
  /** The last answer; nothing before the first one. It stays when a later read fails. */
  content?: T | null;
  /** Why the last read failed; nothing when it did not. */
  failure?: string;
  /** Reads again. */
  read(): unknown;
  /** Draws the content, also when it is empty. */
  children(content: T): ReactNode;
}

/** Shows what was read. Before that, it says that it is being read, or why it could not be. */
export function ReadContent<T>({ name, content, failure, read, children }: Props<T>) {
  if (content === null || content === undefined)
    return failure ? (
      <FailedState title={`${name}没有读取成功`} reason={failure} retry={read} />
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
