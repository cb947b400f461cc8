import { join } from 'node:path';
import { openRecordStore, type RecordStore } from '../../platform/record-store.ts';
import { refuse } from '../../platform/refusal.ts';
import { createTurns } from '../../platform/turns.ts';
import { changePictures } from './image-state.ts';
import type { ConnectorPlan, ConnectorSlot } from './plan-fields.ts';

/** All plans. Whoever reads one gets it as it is safely on disk, and nobody can change the returned object. */
export interface ImagePlans {
  /** Fails when there is none. */
  read(id: unknown): ConnectorPlan;
  readAll(): readonly ConnectorPlan[];
  ofJob(id: string): ConnectorPlan[];
  add(plan: ConnectorPlan): Promise<ConnectorPlan>;
  /** Settles when the change is safely on disk. A field that becomes undefined is removed. */
  change(id: string, changes: Changes<ConnectorPlan>): Promise<ConnectorPlan>;
  /** The same for one image, or for a part of one. */
  changeSlot(id: string, slot_id: string, changes: Changes<ConnectorSlot>): Promise<ConnectorPlan>;
  close(): Promise<void>;
}

type Changes<T> = Partial<T> | ((current: T) => Partial<T>);

export async function openPlans(state: string): Promise<ImagePlans> {
  const store: RecordStore<ConnectorPlan> = await openRecordStore(join(state, 'image-connector/plans.json'), {
    name: '商品图片的制作记录',
    precaution: '到图片服务的控制台核对已付费的图片，以免重复付费',
  });
  const inTurn = createTurns();

  function read(id: unknown): ConnectorPlan {
    const plan = store.read(String(id));
    if (!plan) throw refuse('图片连接计划不存在', 404);
    return plan;
  }

  const change: ImagePlans['change'] = (id, changes) =>
    inTurn(id, async () => {
      const plan = read(id);
      await store.write({ ...plan, ...(changes instanceof Function ? changes(plan) : changes) });
      return read(id);
    });

  return {
    read,
    readAll: store.readAll,
    ofJob: id => store.readAll().filter(({ job_id }) => job_id === id),
    async add(plan) {
      await store.write(plan);
      return read(plan.id);
    },
    change,
    changeSlot: (id, slot_id, changes) =>
      change(id, ({ slots }) => ({
        slots: changePictures(slots, slot => {
          if (slot.id !== slot_id) return undefined;
          return changes instanceof Function ? changes(slot) : changes;
        }),
      })),
    close: store.close,
  };
}
