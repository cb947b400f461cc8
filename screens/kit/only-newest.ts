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

/**
 * The same for content that is read again and again. Here an earlier answer that comes first counts, too. So after each read,
 * its answer or a later one was used.
 */
export function inTurn(): OnlyNewest {
  let begun = 0;
  let used = 0;
  return {
    begin() {
      begun += 1;
      const own = begun;
      return () => {
        if (own <= used) return false;
        used = own;
        return true;
      };
    },
    dropOpen() {
      used = begun;
    },
  };
}
