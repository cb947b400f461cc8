/*
 * Takes an adopted listing to its product record and writes the outcomes into the plan's
 * builder_handoff. The draft's state decides first: an existing record is compared with the
 * adopted snapshot, and an attempt of unknown outcome ends the run. Only a draft still in editing
 * is checked, approved, read again and committed. A true result requires the status committed, and
 * prepareModules goes on to the store tasks only then.
 */
import { mayHaveRecord, recordOf } from '../../../../contract/products/listing-jobs.ts';
import type { RecordOutcome } from '../../../../contract/products/plan.ts';
import { messageOf } from '../../../../platform/failure.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { matchesSnapshot } from '../../../plan/adopted-draft.ts';
import { requirePublishable } from '../../publishable.ts';
import type { ProductDraft } from '../../record.ts';
import { readDraft, type Services, type Work } from '../../work.ts';
import { sendOnce } from './send-once.ts';

const DIFFERENT = '商品和已采用的方案不同，已停止自动上架，请先改回一致，或重新采用方案';
const OTHER_RECORD = '商品记录与已采用方案不同，已停止自动上架。请在商品填写页核对商品，再手动继续';
const UNKNOWN = '上次提交结果未知；须核对原 Builder 记录，不自动重提';

/**
 * Creates the product record of an adopted plan's listing, and returns whether there is one. It is asked for only once:
 * when nobody knows what came of that, a person looks at the draft in the listing builder.
 */
export async function createRecord(work: Work, services: Services): Promise<boolean> {
  const { job, persist } = work;
  const { operation_plan: plan = {} } = job.preparation;
  const { adopted, adopted_version: version } = plan;
  if (!adopted || !version?.builder_snapshot || version.builder_id !== job.builder_id)
    throw refuse('采用版本与 Builder 绑定不一致');
  const isAdopted = ({ form }: ProductDraft) => matchesSnapshot(version, adopted, form);
  // Saves the outcome with the version it belongs to. The boolean lets the code below return it
  // directly: only committed gives true.
  const note = async (handoff: RecordOutcome) => {
    plan.builder_handoff = { ...handoff, adopted_version_id: version.id, builder_id: version.builder_id };
    await persist();
    return handoff.status === 'committed';
  };
  const noteRecord = (draft: ProductDraft) => {
    const made = recordOf(job, draft);
    // The rest of the program learns from the job that there is a record.
    Object.assign(job, made);
    if (!isAdopted(draft)) return note({ status: 'snapshot_drift', reason: OTHER_RECORD });
    return note({ status: 'committed', product_record_id: made.record_id, phase: draft.phase });
  };

  const draft = await readDraft(services, job);
  if (hasRecord(draft)) return noteRecord(draft);
  if (!isAdopted(draft)) return note({ status: 'snapshot_drift', reason: DIFFERENT });
  // Spreading the earlier note keeps details such as checked_at, while the new status says that
  // the outcome is open.
  if (mayHaveRecord(job) || draft.state !== 'editing')
    return note({ ...plan.builder_handoff, status: 'commit_uncertain', reason: UNKNOWN });

  await requirePublishable(services, job);
  const { ok, requires_confirmation, errors, warnings, checked_at } = await services.invoke('builder.check', {
    id: draft.id,
  });
  if (!ok || requires_confirmation) {
    const status = requires_confirmation ? 'manual_confirmation_required' : 'check_blocked';
    return note({ status, errors, warnings });
  }
  const creates_tasks = adopted.execution_policy?.auto_task_generation === true;
  const approved = await services.approve?.(job, { creates_tasks, warnings });
  // The check and the approval take time, and the draft may have been changed meanwhile, so it is
  // compared again just before the commit.
  if (!isAdopted(await readDraft(services, job)))
    return note({ status: 'snapshot_drift', reason: 'Builder预检后商品事实与采用版本不一致' });

  // The mark has to be saved by the note below before the command goes out. An interruption after
  // that leaves a trace of the attempt on the job.
  job.commit_started = true;
  await note({ status: 'commit_requested', checked_at });
  const { draft: committed, failure } = await sendOnce(services, job, () =>
    approved
      ? services.invoke('builder.sop_commit', approved)
      : services.invoke('builder.commit', { id: draft.id }),
  );
  // The draft counts more than the failure: when a complete record can be read, the commit has
  // worked even if an error came back.
  if (committed && hasRecord(committed)) return noteRecord(committed);
  const reason = failure ? messageOf(failure) : '提交后没有读到商品记录，请在商品填写页核对';
  await note({ status: 'commit_uncertain', checked_at, reason });
  if (failure) throw failure;
  return false;
}

/** A commit that stopped half-way leaves a record that isn't complete. */
function hasRecord({ state, steps }: ProductDraft): boolean {
  if (state !== 'created' && state !== 'ready') return false;
  if (!steps?.product?.id) throw refuse('商品已提交，但没有读到商品记录编号，请在商品填写页核对');
  return true;
}
