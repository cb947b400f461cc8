import { type RunningWork, runningWork } from '../../platform/running-work.ts';
import { noteStop } from './make-images.ts';
import type { SetRecord } from './set-record.ts';
import type { Sets } from './sets.ts';

/** The sets for which something is made or asked for now, by their id. */
export interface AtWork extends Omit<RunningWork, 'begin'> {
  /** Settles when the work has ended. How it has ended stands in the set. */
  begin(set: SetRecord, work: () => Promise<void>): Promise<void>;
}

export function atWork({ save }: Pick<Sets, 'save'>): AtWork {
  const running = runningWork();
  return {
    ...running,
    begin(set, work) {
      set.begun_at = new Date().toISOString();
      return running.begin(set.set_id, async () => {
        await work().catch(error => noteStop(set, error));
        if (running.isClosing()) set.paused = true;
        Object.assign(set, { status: '等你确认', stage_text: '' });
        // When this fails, the next save writes it.
        await save(set);
      });
    },
  };
}
