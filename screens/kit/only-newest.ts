export interface OnlyNewest {
  /** Begins a new one. The function that it returns tells whether that is still the newest. */
  begin(): () => boolean;
  /** Makes all count for nothing that have begun and not ended. */
  dropOpen(): void;
}

/** For reads that may overlap: whoever asks anew takes over only the newest answer, even when an earlier one comes first. */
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
