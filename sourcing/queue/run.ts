import type { ProductView } from '../../contract/listing-jobs.ts';
import { leavesDoubt, MODEL_BUSY, withoutQuotes } from '../../contract/phrases.ts';
import type {
  QueuedPreview,
  QueueNotes,
  RunPhase,
  SourcingEvent,
  SourcingRecord,
} from '../../contract/sourcing-records.ts';
import type { Question } from '../../platform/desktop/index.ts';
import { messageOf } from '../../platform/failure.ts';
import { Refusal, refuse } from '../../platform/refusal.ts';
import { imageReadingNotice, skuCopyPreflight } from '../hand-over.ts';
import { revise } from '../preview.ts';
import { templateRows } from '../rows.ts';
import {
  createPlan,
  findPlan,
  generate,
  isGenerated,
  isStarted,
  isUncertain,
  type PlanSurroundings,
  productOf,
  queueSignature,
  saveRows,
} from './plan.ts';
import { type OfferRecords, StepRefused } from './records.ts';
import type { StepName } from './steps.ts';

export interface RunSurroundings extends PlanSurroundings {
  records: OfferRecords;
  tell(event: SourcingEvent): void;
  /** The index of the chosen button. Undefined when the program ends before the seller has answered. */
  ask(question: Question): Promise<number | undefined>;
  /** Nothing new may begin: the program ends, or prepares an update. */
  mayGoOn(): boolean;
  /** Ends early when nothing new may begin. */
  wait(ms: number): Promise<void>;
  now(): number;
}

export const PREPARING = '准备中';
const GENERATING = '正在写方案，可以去其他页面';
const WAITING = '等待其他AI任务';

const BUSY_PAUSE_MS = 10_000;
const BUSY_LIMIT_MS = 30 * 60_000;
const LONGEST_REASON = 300;

/** Only a person can say how it goes on. */
class Doubt extends Refusal {}

/** The run can't begin anything more now. Its record stays in the queue. */
class Interrupted extends Error {}

/** Another request of the same offer may have made a plan. */
const OTHER_PLAN = ['generated', 'failed'] as const;

/**
 * Makes a product plan of an offer. Each step is noted in the record before it begins, so that it is known after a restart
 * what may have been done. Answers false when the record has to stay in the queue.
 */
export async function runRecord(surroundings: RunSurroundings, id: string, run: string): Promise<boolean> {
  const { records, invoke, tell, mayGoOn, wait, now } = surroundings;
  let phase: RunPhase = 'lookup';
  let product: ProductView | undefined;

  /** Takes the run's next step. It is refused when the seller has taken the record back. */
  function take(
    step: StepName,
    notes: Partial<QueueNotes>,
    more: Partial<SourcingRecord> = {},
  ): Promise<SourcingRecord> {
    const { plan_id = product?.id, failure_reason = '' } = more;
    return records.take(step, id, { notes, plan_id, failure_reason }, run);
  }

  async function proceed(next: RunPhase, notes: Partial<QueueNotes> = {}): Promise<QueuedPreview> {
    if (!mayGoOn()) throw new Interrupted();
    phase = next;
    const { payload } = await take('prepare', { ...notes, prepare_error_phase: next });
    return payload as QueuedPreview;
  }

  async function finish(generated: ProductView): Promise<void> {
    await take('finish', FINISHED, { plan_id: generated.id, failure_reason: noticeOf(generated) });
  }

  async function makePlan(): Promise<void> {
    const { payload, plan_id } = await take('begin', {
      generation_stage: PREPARING,
      prepare_error_phase: 'lookup',
    });
    let preview = payload as QueuedPreview;
    const { errors, can_generate } = revise(preview);
    if (!can_generate) throw refuse(errors.join('；'));

    product = await findPlan(surroundings, id, plan_id);
    if (!product && !preview.queue_duplicate_checked) {
      await proceed('confirmation');
      const other = await otherPlan(surroundings, preview);
      if (other) {
        await take('reuse', { generation_stage: '', prepare_error_phase: '' }, other);
        return tell({ type: 'sourcing1688.plan_open', plan_id: other.plan_id });
      }
      preview = await proceed('template_create', { queue_duplicate_checked: true });
    }
    if (product && isUncertain(product)) throw new Doubt('原方案结果不明确，请先打开原方案核对');
    if (!product || !isStarted(product)) {
      await proceed('template_create');
      product = await createPlan(surroundings, preview, async (next, notes) => {
        preview = await proceed(next, notes);
      });
    }
    if (isGenerated(product)) return finish(product);
    if (preview.queue_signature && preview.queue_signature !== queueSignature(product))
      throw new Doubt('原商品方案在排队期间已被修改，请先核对');

    preview = await proceed('form_save');
    product = await saveRows(surroundings, product, preview);
    await proceed('sku_check', { queue_signature: queueSignature(product) });
    skuCopyPreflight(product, templateRows(preview));
    await finish(await generateWhenFree(product));
  }

  /** The model takes one request at a time. Others may come from the pages of products. */
  async function generateWhenFree(ready: ProductView): Promise<ProductView> {
    const signature = queueSignature(ready);
    for (const began = now(); ; ) {
      if (!mayGoOn()) throw new Interrupted();
      phase = 'model';
      await take('ask', { generation_stage: GENERATING, prepare_error_phase: '' });
      try {
        return await generate(surroundings, ready);
      } catch (error) {
        if (!messageOf(error).includes(MODEL_BUSY)) throw error;
      }
      await take('wait', { generation_stage: WAITING });
      tell({ type: 'sourcing1688.records_changed' });
      if (now() - began >= BUSY_LIMIT_MS) throw refuse('AI一直在处理其他请求，请稍后重新生成');
      await wait(BUSY_PAUSE_MS);
      // The seller may have worked on the plan meanwhile, or had it generated there.
      ready = productOf(await invoke('sop.get', { id: ready.id }));
      if (isGenerated(ready)) return ready;
      if (queueSignature(ready) !== signature) throw new Doubt('原商品方案在排队期间已被修改，请先核对');
    }
  }

  async function settle(error: unknown): Promise<void> {
    const reason = messageOf(error).slice(0, LONGEST_REASON) || '没有生成方案，请重新生成';
    const isDoubtful =
      error instanceof Doubt || (['lookup', 'plan_create', 'model'].includes(phase) && mayBeDone(reason));
    await records.take(
      isDoubtful ? 'doubt' : 'fail',
      id,
      before => ({
        notes: {
          generation_stage: '',
          prepare_error_phase: phase === 'model' ? '' : phase,
          queue_error_key: reason,
          queue_error_count:
            before?.payload.queue_error_key === reason ? (before.payload.queue_error_count ?? 0) + 1 : 1,
        },
        plan_id: product?.id ?? before?.plan_id,
        failure_reason: reason,
      }),
      run,
    );
  }

  try {
    await makePlan();
  } catch (error) {
    if (error instanceof Interrupted) return false;
    if (!(error instanceof StepRefused)) await settle(error).catch(unlessRefused);
  }
  tell({ type: 'sourcing1688.records_changed' });
  return true;
}

/** What a record notes when its plan is there. */
export const FINISHED: Partial<QueueNotes> = {
  generation_stage: '',
  prepare_error_phase: '',
  queue_error_key: '',
  queue_error_count: 0,
};

/** What the seller should know about a plan. A plan of which it can't be told is as good. */
export function noticeOf(product: ProductView): string {
  try {
    return imageReadingNotice(product);
  } catch {
    return '';
  }
}

function unlessRefused(error: unknown): void {
  if (!(error instanceof StepRefused)) throw error;
}

/** Whether a step may have been carried out although it has failed. */
function mayBeDone(reason: string): boolean {
  return (
    leavesDoubt(reason) ||
    /状态不明|网络错误|连接中断|没有答复|network|ECONN|socket/i.test(withoutQuotes(reason))
  );
}

/** Asks the seller about an earlier plan of the same offer. Undefined when they want another one. */
async function otherPlan(
  { invoke, ask }: RunSurroundings,
  { record_id, source }: QueuedPreview,
): Promise<{ plan_id: string; failure_reason: string } | undefined> {
  for (const status of OTHER_PLAN) {
    const query = { offer_id: source.id ?? '', status, page_size: 100 };
    const { items } = await invoke('sourcing1688.records_list', query);
    const other = items.find(({ id, plan_id }) => id !== record_id && plan_id !== '');
    // The seller may have deleted it.
    const plan = other && (await invoke('sop.get', { id: other.plan_id }).catch(() => undefined));
    if (!other || !plan) continue;
    const name = plan.preparation?.name || other.title;
    const answer = await ask({
      title: '这款货源已有商品方案',
      message:
        status === 'generated'
          ? `这款已有商品方案《${name}》。再生成一个会另外产生模型费用。`
          : `这款已有失败方案《${name}》。可以打开它继续，也可以另外新建。`,
      buttons: ['使用已有方案', '仍然新建'],
    });
    if (answer === undefined) throw new Interrupted();
    if (answer === 0) return { plan_id: other.plan_id, failure_reason: `已使用方案《${name}》` };
    return undefined;
  }
  return undefined;
}
