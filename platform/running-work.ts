/** Work that outlives its command, one at a time for each subject. How it ends is kept by whoever does it. */
export interface RunningWork {
  /** Settles when the work has ended, also with a failure. */
  begin(subject: string, work: () => Promise<unknown>): Promise<void>;
  has(subject: string): boolean;
  /** Settles when nothing runs for the subject any more. */
  ended(subject: string): Promise<void>;
  underWay(): number;
  /** Nothing more may begin, and what runs has to stop as soon as it can. */
  isClosing(): boolean;
  pauseAll(): { resume(): void };
  close(): Promise<void>;
}

export function runningWork(): RunningWork {
  const running = new Map<string, Promise<void>>();
  let closing = 0;
  return {
    begin(subject, work) {
      const done = work()
        .catch(() => {})
        .then(() => void running.delete(subject));
      running.set(subject, done);
      return done;
    },
    has: subject => running.has(subject),
    ended: async subject => running.get(subject),
    underWay: () => running.size,
    isClosing: () => closing > 0,
    pauseAll() {
      closing += 1;
      return {
        resume: () => {
          closing -= 1;
        },
      };
    },
    async close() {
      closing += 1;
      await Promise.all(running.values());
    },
  };
}
