export interface OnlyNewest {
  /** Begins a read. The returned function says whether it is still the newest one. */
  begin(): () => boolean;
  /** All reads that have begun so far don't count any more. */
  dropOpen(): void;
}

/**
 * For reads and other work that may begin again before the last one has ended. Only the answer to the newest one
 * counts. Earlier ones are ignored, even when their answer comes first.
 */
export function onlyNewest(): OnlyNewest {
  let newest = 0;
  return {
    begin() {
      newest += 1;
      const own = newest;
      return () => own === newest;
    },
    dropOpen() {
      newest += 1;
    },
  };
}
