import type { ProductView } from '../../contract/products/listing-jobs.ts';
import { MODEL_BUSY } from '../../contract/recognized-messages.ts';
import type { QueuedPreview, QueueNotes, RunPhase, SourcingRecord } from '../../contract/sourcing/records.ts';
import { leavesDoubt, withoutQuotes } from '../../contract/unclear-failures.ts';
import { messageOf } from '../../platform/failure.ts';
import { Refusal, refuse } from '../../platform/refusal.ts';
import { revise } from '../offer-edits.ts';
import { templateRows } from '../packs.ts';
import { Interrupted, otherPlan } from './ask-before-second-plan.ts';
import { createPlan, generate } from './create-plan.ts';
import type { StepName } from './offer-states.ts';
import { filledForm, saveForm } from './plan-form.ts';
import {
  type FoundPlan,
  findPlan,
  isEdited,
  isGenerated,
  isStarted,
  isUncertain,
  queueSignature,
  readPlan,
} from './plan-state.ts';
import { type StepChange, StepRefused } from './records.ts';
import { skuCopyPreflight } from './room-for-words.ts';
import type { RunSurroundings } from './surroundings.ts';

const PREPARING = '准备中';
const GENERATING = '正在写方案，可以去其他页面';
const WAITING = '等待其他AI任务';

export const UNCERTAIN = '原方案结果不明确，请先打开原方案核对';
export const PLAN_DELETED = '这款的商品方案已经删除。需要时可以重新生成';
const EDITED = '原商品方案在排队期间已被修改，请先核对';
const ALWAYS_BUSY = 'AI一直在处理其他请求，请稍后重新生成';

const BUSY_PAUSE_MS = 10_000;
const BUSY_LIMIT_MS = 30 * 60_000;
const LONGEST_REASON = 300;

/** Only a person can say how it goes on. */
class Doubt extends Refusal {}

/**
 * Makes a product plan of an offer. Each step is noted in the record before it begins, so that it is known after a restart
 * what may have been done. Answers false when the record has to stay in the queue.
 */
export async function runRecord(surroundings: RunSurroundings, id: string, run: string): Promise<boolean> {
  const { records, tell, mayGoOn, wait, now } = surroundings;
  let phase: RunPhase = 'lookup';
  let product: ProductView | undefined;

  /** Takes the run's next step. It is refused when the seller has taken the record back. */
  async function take(step: StepName, change: StepChange): Promise<SourcingRecord> {
    const record = await records.take(step, id, { plan_id: product?.id, failure_reason: '', ...change }, run);
    if (step !== 'prepare') tell({ type: 'sourcing1688.records_changed' });
    return record;
  }

  async function proceed(next: RunPhase, notes: Partial<QueueNotes> = {}): Promise<QueuedPreview> {
    if (!mayGoOn()) throw new Interrupted();
    phase = next;
    const { payload } = await take('prepare', { notes: { ...notes, prepare_error_phase: next } });
    return payload as QueuedPreview;
  }

  async function finish(generated: ProductView): Promise<void> {
    await take('finish', finishedWith(generated));
  }

  async function makePlan(): Promise<void> {
    const record = await take('begin', {
      notes: { generation_stage: PREPARING, prepare_error_phase: 'lookup' },
    });
    let preview = record.payload as QueuedPreview;
    const { errors, can_generate } = revise(preview);
    if (!can_generate) throw refuse(errors.join('；'));

    product = unlessDeleted(await findPlan(surroundings, record));
    if (!product && !preview.queue_duplicate_checked) {
      await proceed('confirmation');
      const other = await otherPlan(surroundings, preview);
      if (other) {
        await take('reuse', { notes: { generation_stage: '', prepare_error_phase: '' }, ...other });
        return tell({ type: 'sourcing1688.plan_open', plan_id: other.plan_id });
      }
      preview = await proceed('template_create', { queue_duplicate_checked: true });
    }
    if (product && isUncertain(product)) throw new Doubt(UNCERTAIN);
    if (!product || !isStarted(product)) {
      await proceed('template_create');
      product = await createPlan(surroundings, preview, async (next, notes) => {
        preview = await proceed(next, notes);
      });
    }
    if (isGenerated(product)) return finish(product);
    if (isEdited(product, preview)) throw new Doubt(EDITED);

    const form = await filledForm(surroundings, product, preview);
    const [queue_signature, queue_written] = [queueSignature(product), queueSignature({ form })];
    // An answer of the model that was paid and not used yet belongs to the plan as it is.
    if (queue_signature !== queue_written) {
      await proceed('form_save', { queue_signature, queue_written });
      product = await saveForm(surroundings, product, form);
    }
    preview = await proceed('sku_check', { queue_signature: queueSignature(product), queue_written: '' });
    skuCopyPreflight(product, templateRows(preview));
    await finish(await generateWhenFree(product, preview));
  }

  /** The model takes one request at a time. Others may come from the pages of products. */
  async function generateWhenFree(ready: ProductView, preview: QueuedPreview): Promise<ProductView> {
    for (const began = now(); ; ) {
      await take('ask', { notes: { generation_stage: GENERATING, prepare_error_phase: '' } });
      phase = 'model';
      try {
        return await generate(surroundings, ready);
      } catch (error) {
        if (!messageOf(error).includes(MODEL_BUSY)) throw error;
      }
      await take('wait', { notes: { generation_stage: WAITING } });
      if (now() - began >= BUSY_LIMIT_MS) throw refuse(ALWAYS_BUSY);
      await wait(BUSY_PAUSE_MS);
      if (!mayGoOn()) throw new Interrupted();
      // The seller may have worked on the plan meanwhile, or had it generated there.
      phase = 'lookup';
      const found = unlessDeleted(await readPlan(surroundings, ready.id));
      if (found && isGenerated(found)) return found;
      if (!found || isEdited(found, preview)) throw new Doubt(EDITED);
      ready = found;
    }
  }

  async function findMade(): Promise<ProductView | undefined> {
    const found = product && (await readPlan(surroundings, product.id).catch(() => undefined));
    return found && found !== 'deleted' && isGenerated(found) ? found : undefined;
  }

  async function settle(error: unknown): Promise<void> {
    // The plan may be there although its answer was lost.
    const made = phase === 'model' && (await findMade());
    if (made) return finish(made);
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
          queue_doubtful: isDoubtful,
          ...countedError(before?.payload, phase, reason),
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
    tell({ type: 'sourcing1688.records_changed' });
  }
  return true;
}

/**
 * How many runs in a row have had the model asked and ended for this reason. What has failed before costs nothing, and may
 * have its cause elsewhere, such as a full disk.
 */
function countedError(
  { queue_error_key, queue_error_count = 0 }: Partial<QueueNotes> = {},
  phase: RunPhase,
  reason: string,
): Partial<QueueNotes> {
  if (phase !== 'model' || reason === ALWAYS_BUSY) return { queue_error_key: '', queue_error_count: 0 };
  return {
    queue_error_key: reason,
    queue_error_count: queue_error_key === reason ? queue_error_count + 1 : 1,
  };
}

function unlessDeleted(found: FoundPlan): ProductView | undefined {
  if (found === 'deleted') throw refuse(PLAN_DELETED);
  return found;
}

/** What a record notes when its plan is there. */
export function finishedWith(plan: ProductView): StepChange {
  const notes = {
    generation_stage: '',
    prepare_error_phase: '',
    queue_error_key: '',
    queue_error_count: 0,
  } as const;
  return { notes, plan_id: plan.id, failure_reason: noticeOf(plan) };
}

/** What the seller should know about a plan. A plan of which it can't be told is as good. */
function noticeOf(product: ProductView): string {
  try {
    return imageReadingNotice(product);
  } catch {
    return '';
  }
}

export function unlessRefused(error: unknown): void {
  if (!(error instanceof StepRefused)) throw error;
}

/** Whether a step may have been carried out although it has failed. */
function mayBeDone(reason: string): boolean {
  return (
    leavesDoubt(reason) ||
    /状态不明|网络错误|连接中断|没有答复|network|ECONN|socket/i.test(withoutQuotes(reason))
  );
}

/** What the seller should know about the photos of a generated plan; empty when there is nothing. */
export function imageReadingNotice({ preparation }: Pick<ProductView, 'preparation'>): string {
  const { proposed, image_analysis: read } = preparation.operation_plan ?? {};
  if (!proposed || Object.keys(proposed).length === 0) throw refuse('商品方案未生成，原采集资料已保留');
  if (!read) return '';
  const { total, read_source_count, status } = read;
  const areCounted = Number.isInteger(total) && Number.isInteger(read_source_count);
  if (areCounted && read_source_count < total)
    return `图片已读 ${read_source_count} 张，共 ${total} 张，未读的图片不影响方案保存`;
  return /^(?:未完成|部分完成|读取失败)$/.test(status) ? '图片没有读完，不影响方案保存' : '';
}
