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
        set.status = '等你确认';
        set.stage_text = stageOf(set);
        // When this fails, the next save writes it.
        await save(set);
      });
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
