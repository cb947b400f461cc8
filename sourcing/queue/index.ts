import { randomUUID } from 'node:crypto';
import type { PreviewPatch, SourcingPreview } from '../../contract/sourcing-preview.ts';
import type {
  GenerationAnswer,
  ListedRecord,
  QueuedPreview,
  QueueNotes,
  SourcingRecord,
} from '../../contract/sourcing-records.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import { revise } from '../preview.ts';
import { applyRows } from '../row-edits.ts';
import { externalId, findPlan, isGenerated, isUncertain } from './plan.ts';
import { FINISHED, noticeOf, type RunSurroundings, runRecord } from './run.ts';

/** Makes one plan after another of the offers that the seller has decided on. */
export interface Queue {
  /** `preview` is that of an offer without a record. */
  generate(id: string, change: GenerationChange): Promise<GenerationAnswer>;
  /** Changes a record. What waits in the queue keeps its place. */
  correct(id: string, patch: PreviewPatch): Promise<SourcingRecord>;
  skip(id: string, how: { preview?: SourcingPreview; isCancelled?: boolean }): Promise<void>;
  /** Takes up what was left over by the last end of the program. Later calls do nothing, unless something has failed. */
  restore(): Promise<void>;
  /** Whether a plan is being made. */
  isRunning(): boolean;
  /** Goes on when it may again. */
  goOn(): void;
  /** Settles when nothing is under way. */
  idle(): Promise<void>;
}

interface GenerationChange {
  preview?: SourcingPreview;
  patch?: PreviewPatch;
  isRetry?: boolean;
}

const QUEUED = '等待生成方案';
const PAGE = 100;
const MOST_EQUAL_ERRORS = 2;
const BLOCKED = '同一款商品同一错误已连续发生2次，请先排查；未重新发送模型请求';

export function createQueue(surroundings: RunSurroundings): Queue {
  const { records, invoke, tell, ask, mayGoOn, now } = surroundings;
  /** The waiting records, with the time that gives them their place. */
  const waiting = new Map<string, string>();
  let running: Promise<void> | undefined;
  let restoring: Promise<void> | undefined;
  let isRestored = false;
  /** Else a run that has just begun would be taken for one that was cut off. */
  let mayRun = true;
  let lastTime = 0;

  /** Later than all before. */
  function nextTime(): string {
    lastTime = Math.max(now(), lastTime + 1);
    return new Date(lastTime).toISOString();
  }

  function enter({ id, payload: { queued_at = '' } }: SourcingRecord): void {
    waiting.set(id, queued_at);
    lastTime = Math.max(lastTime, Date.parse(queued_at) || 0);
    tell({ type: 'sourcing1688.records_changed' });
    goOn();
  }

  function goOn(): void {
    if (!mayRun) return;
    running ??= run()
      .catch(error => {
        // What is stored may differ from what is known here. The next read of the list looks at it again.
        isRestored = false;
        tell({ type: 'sourcing1688.status', needs_review: true, message: failureOf(error) });
      })
      .finally(() => {
        running = undefined;
      });
  }

  async function run(): Promise<void> {
    while (mayGoOn()) {
      const [next] = [...waiting].toSorted(([, one], [, other]) => (one < other ? -1 : 1));
      if (!next) return;
      const [id, place] = next;
      waiting.delete(id);
      const record = await records.find(id);
      if (!record || !['queued', 'preparing'].includes(record.status)) continue;
      const isDone = await runRecord(surroundings, id, record.payload.queue_run_id ?? '');
      if (!isDone) waiting.set(id, place);
    }
  }

  async function generate(id: string, change: GenerationChange): Promise<GenerationAnswer> {
    const { preview, patch = {}, isRetry = false } = change;
    const record = preview ? undefined : await records.find(id);
    const status = record?.status;
    const plan_id = record?.plan_id ?? '';
    if (status === 'generated') return { reused: true, plan_id };
    if (status === 'preparing' || status === 'generating') return { queued: true, plan_id };
    if (status === 'queued') {
      await correct(id, patch);
      return { queued: true, plan_id };
    }
    if (status === 'needs_review' && !isRetry) throw refuse('结果需要核对，请使用重新生成入口');
    // One that was skipped may name the plan of another record.
    const answer = record && status !== 'skipped' && (await settledBefore(record));
    if (answer) return answer;

    const present = preview ?? (record?.payload as QueuedPreview | undefined);
    if (!present?.skus) throw refuse('商品预览已失效，请从采集记录重新打开');
    const next = applyRows(present, patch);
    if (!next.can_generate) throw refuse(next.errors.join('；'));
    const hasChanged = JSON.stringify(next) !== JSON.stringify(revise(present));
    const errors = hasChanged ? 0 : (record?.payload.queue_error_count ?? 0);
    if (errors >= MOST_EQUAL_ERRORS) throw refuse(BLOCKED);
    await remember(next);
    const notes: Partial<QueueNotes> = {
      generation_stage: QUEUED,
      prepare_error_phase: '',
      queued_at: nextTime(),
      queue_run_id: randomUUID(),
      queue_error_count: errors,
      // The seller has agreed that it goes on with the plan as it is.
      queue_signature: '',
      external_request_id: externalId(id),
    };
    const payload = next as QueuedPreview;
    const own = status === 'skipped' ? '' : plan_id;
    enter(await records.take('queue', id, { payload, notes, plan_id: own, failure_reason: '' }));
    return { queued: true, plan_id: '' };
  }

  /** A plan may be there already, or the seller may want to look at it first. */
  async function settledBefore(record: SourcingRecord): Promise<GenerationAnswer | undefined> {
    const { id, plan_id, status } = record;
    const plan = await findPlan(surroundings, id, plan_id);
    if (!plan) return undefined;
    if (isGenerated(plan)) {
      await records.take('finish', id, {
        notes: FINISHED,
        plan_id: plan.id,
        failure_reason: noticeOf(plan),
      });
      tell({ type: 'sourcing1688.records_changed' });
      return { reused: true, plan_id: plan.id };
    }
    if (status !== 'needs_review') return undefined;
    const answer = await ask({
      title: '先核对原方案？',
      message:
        '原方案结果不明确，请先核对原方案。确认重新生成将继续使用同一采集记录和原请求号，可能再次产生模型费用。',
      buttons: ['先核对原方案', '确认重新生成'],
    });
    if (answer === 1) return undefined;
    tell({ type: 'sourcing1688.plan_open', plan_id: plan.id });
    return { reused: true, needs_review: true, plan_id: plan.id };
  }

  /** The next offers begin with what the seller has chosen for this one. */
  async function remember({ image_mode, source, category_path }: SourcingPreview): Promise<void> {
    const settings = await invoke('sourcing1688.settings_get');
    if (settings.image_mode !== image_mode)
      await invoke('sourcing1688.settings_save', { ...settings, image_mode });
    if (source.category)
      await invoke('sourcing1688.category_preference_save', {
        source_category: source.category,
        selected_path: category_path,
      });
  }

  async function correct(id: string, patch: PreviewPatch): Promise<SourcingRecord> {
    const record = await records.take('correct', id, before => {
      if (!before?.payload.skus) throw refuse('商品预览已失效，请从采集记录重新打开');
      return {
        payload: applyRows(before.payload, patch) as QueuedPreview,
        // A run that waits for the model has the earlier rows. It ends, and another one begins in its place.
        notes: { queue_run_id: randomUUID(), queue_error_count: 0 },
      };
    });
    if (record.status === 'queued') enter(record);
    return record;
  }

  async function skip(
    id: string,
    { preview, isCancelled }: { preview?: SourcingPreview; isCancelled?: boolean },
  ): Promise<void> {
    const status = (await records.find(id))?.status;
    if (isCancelled && status !== 'queued') throw refuse('这款商品已经不在排队，不能取消');
    if (status === 'generated') return;
    const payload = preview as QueuedPreview | undefined;
    await records.take('skip', id, { payload, notes: { generation_stage: '' } });
    waiting.delete(id);
    tell({ type: 'sourcing1688.records_changed' });
  }

  /** After a restart, a record goes on where nothing can be paid twice. */
  async function takeUp({ id, status }: ListedRecord): Promise<void> {
    const record = await records.find(id);
    if (!record?.payload.skus || record.status !== status || waiting.has(id)) return;
    const doubt = (failure_reason: string, plan_id = record.plan_id) =>
      records.take('doubt', id, { notes: { generation_stage: '' }, failure_reason, plan_id });
    try {
      const plan = await findPlan(surroundings, id, record.plan_id);
      if (plan && isGenerated(plan))
        await records.take('finish', id, {
          notes: FINISHED,
          plan_id: plan.id,
          failure_reason: noticeOf(plan),
        });
      else if (plan && isUncertain(plan)) await doubt('原方案结果不明确，请先打开原方案核对', plan.id);
      else if (status === 'generating')
        await doubt('软件关闭时方案还没有写完，可能已经扣费。请先打开原方案核对', plan?.id);
      else enter(record);
    } catch (error) {
      await doubt(messageOf(error) || '原方案查询失败');
    }
  }

  async function restore(): Promise<void> {
    mayRun = false;
    await running;
    for (const status of ['queued', 'preparing', 'generating'] as const) {
      // Those that were taken up have another state, so all are listed first.
      const left: ListedRecord[] = [];
      for (let page = 1; ; page += 1) {
        const { items, total } = await invoke('sourcing1688.records_list', { status, page, page_size: PAGE });
        left.push(...items);
        if (items.length === 0 || left.length >= (total ?? left.length)) break;
      }
      for (const row of left) await takeUp(row);
    }
    isRestored = true;
  }

  return {
    generate,
    correct,
    skip,
    restore() {
      if (isRestored) return Promise.resolve();
      restoring ??= restore().finally(() => {
        restoring = undefined;
        mayRun = true;
        goOn();
      });
      return restoring;
    },
    isRunning: () => running !== undefined,
    goOn,
    idle: async () => running,
  };
}

function failureOf(error: unknown): string {
  return `排队生成停下了：${messageOf(error)}`.slice(0, 150);
}
