import { noteStop } from './make-images.ts';
import type { SetRecord } from './set-record.ts';
import type { Sets } from './sets.ts';

/** The sets for which something is made or asked for now. A set has one such work at a time, and it outlives its command. */
export interface AtWork {
  /** Settles when the work has ended. How it has ended stands in the set. */
  begin(set: SetRecord, work: () => Promise<void>): Promise<void>;
  has(set: Pick<SetRecord, 'set_id'>): boolean;
  ended(set_id: string): Promise<void>;
  underWay(): number;
  isClosing(): boolean;
  /** Lets all sets stop after the requests that are under way. */
  pauseAll(): { resume(): void };
  close(): Promise<void>;
}

export function atWork({ save }: Pick<Sets, 'save'>): AtWork {
  const working = new Map<string, Promise<void>>();
  let closing = 0;

  async function rest(set: SetRecord): Promise<void> {
    if (closing > 0) set.paused = true;
    Object.assign(set, { status: '等你确认', stage_text: '' });
    await save(set);
  }

  return {
    begin(set, work) {
      set.begun_at = new Date().toISOString();
      const done = work()
        .catch(error => noteStop(set, error))
        .then(() => rest(set))
        // In memory, the set is as it should be. The next save writes it.
        .catch(() => {})
        .finally(() => working.delete(set.set_id));
      working.set(set.set_id, done);
      return done;
    },
    has: ({ set_id }) => working.has(set_id),
    ended: async set_id => working.get(set_id),
    underWay: () => working.size,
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
      await Promise.all(working.values());
    },
  };
}
