import { randomUUID } from 'node:crypto';
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import { OFFER_WAITS, SAME_ERROR_AGAIN } from '../../contract/recognized-messages.ts';
import type { PreviewPatch, SourcingPreview } from '../../contract/sourcing/preview.ts';
import type {
  GenerationAnswer,
  ListedRecord,
  QueuedPreview,
  QueueNotes,
  SourcingRecord,
} from '../../contract/sourcing/records.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import { revise } from '../offer-edits.ts';
import { applyRows } from '../row-edits.ts';
import {
  type FoundPlan,
  findPlan,
  isEdited,
  isGenerated,
  isStarted,
  isUncertain,
  queueSignature,
} from './plan-state.ts';
import { type StepChange, StepRefused, shownIn } from './records.ts';
import { externalId } from './request-id.ts';
import { finishedWith, PLAN_DELETED, runRecord, UNCERTAIN, unlessRefused } from './steps-to-plan.ts';
import type { RunSurroundings } from './surroundings.ts';

/** Makes one plan after another of the offers that the seller has decided on. */
export interface Queue {
  /** `preview` is that of an offer that was just read. */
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

const MOST_EQUAL_ERRORS = 2;
const CUT_OFF = '软件关闭时方案还没有写完，可能已经扣费。请先打开原方案核对';

export function createQueue(surroundings: RunSurroundings): Queue {
  const { records, invoke, tell, ask, mayGoOn, now } = surroundings;
  /** The waiting records, with the time that gives them their place. */
  const waiting = new Map<string, string>();
  let running: Promise<void> | undefined;
  let restoring: Promise<void> | undefined;
  let isRestored = false;
  /** Not while records are taken up: a run that has just begun would be taken for one that was cut off. */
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

  /** What is stored may differ now from what is known here. The next read of the list looks at it again. */
  function lookAgain(error: unknown): never {
    if (!(error instanceof StepRefused)) isRestored = false;
    throw error;
  }

  function goOn(): void {
    if (!mayRun || !mayGoOn() || waiting.size === 0) return;
    running ??= run()
      .catch(lookAgain)
      .finally(() => {
        running = undefined;
      })
      // Another record may have come while the run ended.
      .then(goOn, error => {
        const message = `排队生成停下了：${messageOf(error)}`.slice(0, 150);
        tell({ type: 'sourcing1688.status', needs_review: true, message });
      });
  }

  async function run(): Promise<void> {
    // Records that were lost sight of may have their place before the next one.
    while (mayRun && mayGoOn()) {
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

  async function generate(
    id: string,
    { preview, patch, isRetry = false }: GenerationChange,
  ): Promise<GenerationAnswer> {
    const found = await records.find(id);
    const { status, plan_id = '' } = found ?? {};
    if (status === 'generated') return { reused: true, plan_id };
    if (status === 'preparing' || status === 'generating') return { queued: true, plan_id };
    if (status === 'needs_review' && !isRetry) throw refuse('结果需要核对，请使用重新生成入口');
    // What the seller has changed is kept, whatever comes of it.
    const record = found && (preview || patch) ? await correct(id, patch, preview) : found;
    if (status === 'queued') return { queued: true, plan_id };

    const plan = record && (await findPlan(surroundings, record));
    // One that wasn't completely created is neither paid nor edited. The run goes on with it.
    const product = plan && plan !== 'deleted' && isStarted(plan) ? plan : undefined;
    if (product && isGenerated(product)) {
      await records.take('finish', id, finishedWith(product));
      tell({ type: 'sourcing1688.records_changed' });
      return { reused: true, plan_id: product.id };
    }
    const next = record ? revise(shownIn(record.payload)) : applyRows(shownIn(preview), patch ?? {});
    if (!next.can_generate) throw refuse(next.errors.join('；'));
    if ((record?.payload.queue_error_count ?? 0) >= MOST_EQUAL_ERRORS) throw refuse(SAME_ERROR_AGAIN);
    if (record && product && !(await mayGenerateAgain(record, product))) {
      tell({ type: 'sourcing1688.plan_open', plan_id: product.id });
      return { reused: true, needs_review: true, plan_id: product.id };
    }

    // The plan is worth more than what the next offers begin with.
    await remember(next).catch(() => {});
    const notes: Partial<QueueNotes> = {
      generation_stage: OFFER_WAITS,
      prepare_error_phase: '',
      queued_at: nextTime(),
      queue_run_id: randomUUID(),
      // The seller knows the plan as it is now.
      queue_signature: product ? queueSignature(product) : '',
      queue_doubtful: false,
      // The same request would only find the plan that was deleted.
      external_request_id:
        plan === 'deleted' ? externalId(randomUUID()) : record?.payload.external_request_id || externalId(id),
    };
    // A record has all that the seller has changed.
    const payload = record ? undefined : (next as QueuedPreview);
    const change = { payload, notes, plan_id: product?.id ?? '', failure_reason: '' };
    enter(await records.take('queue', id, change).catch(lookAgain));
    return { queued: true, plan_id: '' };
  }

  /** A plan may have been paid already, or the seller has worked on it. Then they decide. */
  async function mayGenerateAgain(
    { id, status, payload }: SourcingRecord,
    plan: ProductView,
  ): Promise<boolean> {
    const isDoubtful = status === 'needs_review' || payload.queue_doubtful === true;
    if (!isDoubtful && !isEdited(plan, payload)) return true;
    const answer = await ask(id, {
      title: '先核对原方案？',
      message: isDoubtful
        ? '原方案结果不明确，请先核对原方案。确认重新生成将继续使用同一采集记录和原请求号，可能再次产生模型费用。'
        : '原方案已经改动过。重新生成会换成这里的规格和售价，标题等内容也会重写。',
      buttons: ['先核对原方案', '确认重新生成'],
    });
    return answer === 1;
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

  /** `preview` takes the place of what the record has. */
  async function correct(
    id: string,
    patch: PreviewPatch = {},
    preview?: SourcingPreview,
  ): Promise<SourcingRecord> {
    const change = (before: SourcingRecord | undefined): StepChange => {
      const shown = shownIn(before?.payload);
      const payload = applyRows({ ...shown, ...preview }, patch) as QueuedPreview;
      // A run that waits for the model has the earlier rows. It ends, and another one begins in its place.
      const notes = { queue_run_id: randomUUID(), queue_error_count: 0 };
      return { payload, ...(hasNews(revise(shown), payload) && { notes }) };
    };
    const record = await records.take('correct', id, change).catch(lookAgain);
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
    await records.take('skip', id, before => ({
      payload: preview && ({ ...before?.payload, ...preview } as QueuedPreview),
      notes: { generation_stage: '' },
    }));
    waiting.delete(id);
    tell({ type: 'sourcing1688.records_changed' });
  }

  /** After a restart, a record goes on where nothing can be paid twice. */
  async function takeUp({ id, status }: ListedRecord): Promise<void> {
    const record = await records.find(id);
    if (!record?.payload.skus || record.status !== status || waiting.has(id)) return;
    // The seller may have taken it back meanwhile.
    const settle = (step: 'finish' | 'doubt', change: StepChange) =>
      records.take(step, id, change).then(() => {}, unlessRefused);
    const doubt = (failure_reason: string, plan_id = record.plan_id) =>
      settle('doubt', { notes: { generation_stage: '', queue_doubtful: true }, failure_reason, plan_id });

    let plan: FoundPlan;
    try {
      plan = await findPlan(surroundings, record);
    } catch (error) {
      return doubt(messageOf(error) || '原方案查询失败');
    }
    if (plan === 'deleted') return doubt(PLAN_DELETED);
    if (plan && isGenerated(plan)) return settle('finish', finishedWith(plan));
    if (plan && isUncertain(plan)) return doubt(UNCERTAIN, plan.id);
    if (status === 'generating') return doubt(CUT_OFF, plan?.id);
    enter(record);
  }

  async function restore(): Promise<void> {
    mayRun = false;
    await running;
    for (const status of ['queued', 'preparing', 'generating'] as const) {
      // Those that were taken up have another state, so all are listed first.
      for (const row of await records.listAll(status)) await takeUp(row);
    }
    isRestored = true;
  }

  return {
    generate,
    correct: (id, patch) => correct(id, patch),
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

/** Whether another attempt could end otherwise. */
function hasNews(before: SourcingPreview, after: SourcingPreview): boolean {
  const [one, other] = [before, after].map(({ row_overrides: _, undo: __, can_undo: ___, ...seen }) =>
    JSON.stringify(seen),
  );
  return one !== other;
}
