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
    set.status = '等你确认';
    set.stage_text = stageOf(set);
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

/** How far a set is that rests. */
function stageOf({
  slots,
  error,
  cancelled,
  paused,
  copy_confirmed,
  sample_done,
  sample_confirmed,
}: SetRecord): string {
  if (cancelled) return '已取消，已完成图片已保留';
  if (error) return '这次没有做完，做好的图片都保留着';
  if (!copy_confirmed && slots.length > 0) return '文案待确认，请先确认图片文字';
  if (sample_done && !sample_confirmed) return '小样已生成，请核对尺寸后继续整套';
  if (paused) return '已暂停，点击继续';
  const isWhole = slots.every(({ state }) => state === 'completed');
  return isWhole ? '10张图片已生成，请选图后放进商品' : '能做的图片已生成，请选图后放进商品';
}
