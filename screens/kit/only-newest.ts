export interface OnlyNewest {
  /** The returned function tells whether this is still the newest. */
  begin(): () => boolean;
  /** Whatever has begun so far doesn't count any more. */
  dropOpen(): void;
}

/**
 * For reads, and other work, that may begin again before it has ended. Only the newest counts: the answer to an earlier
 * one is dropped, even when it comes first.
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
