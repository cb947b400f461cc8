import type { Payload } from '../../contract/commands/index.ts';
import type { Draft } from '../../contract/listings/drafts.ts';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import { refuse } from '../../platform/refusal.ts';
import { captureInputs, isBound } from '../../workbench/rounds/multi-link-freeze-source.ts';
import { approveListing } from './approval.ts';
import { commitListing } from './create-product-record.ts';
import { failWith, type Save } from './jobs.ts';
import type { Service } from './service.ts';
import { Unanswered } from './time-limit.ts';

export type BindAnswer = Pick<ListingJob, 'id' | 'record_id' | 'state' | 'stage' | 'bind_ready'>;

/** What the validation source adds to a binding. */
interface Additions {
  /** Fails when the listing isn't fit for it. */
  examine(job: ListingJob, draft: Draft): void;
  /** What the job notes, too, before its record is created. */
  notes: Partial<ListingJob>;
}

/** Creates only the product record, so that multi-link rounds can be bound to it. Nothing is published. */
export function prepareBind(service: Service, id: string, body: Payload): Promise<BindAnswer> {
  return service.preparation.jobs.inTurn(id, save => bindInTurn(service, id, body, save));
}

/** The same for a caller who has the job's turn. */
export async function bindInTurn(
  service: Service,
  id: string,
  body: Payload,
  save: Save,
  { examine, notes }: Additions = { examine: () => {}, notes: {} },
): Promise<BindAnswer> {
  const job = service.preparation.jobs.get(id);
  if (isBound(job)) return bindAnswer(job);
  if (job.bind_pending) throw refuse('身份绑定准备结果未知，请先核对飞书记录；禁止重试');
  if (body.confirmed !== true) throw refuse('需要明确确认身份绑定准备');
  const approval = await approveListing(service, job, body.revision, 'prepare_bind', draft => {
    requireLendable(service, job, draft);
    examine(job, draft);
  });

  // Each accepted result has taken the confirmation away, and a bound product can't be confirmed any more.
  const confirmed = job.preparation && {
    preparation: service.preparation.confirmed(job, approval.draft),
  };
  const stage = '正在创建飞书商品记录';
  await save({ ...notes, ...confirmed, bind_pending: true, state: 'bind_pending', stage });
  const made = await commitListing(service, job, approval, 'builder.sop_prepare_commit').catch(error =>
    failWith(save, error, error instanceof Unanswered ? { state: 'needs_reconcile' } : {}),
  );
  return bindAnswer(
    await save({
      ...made,
      bind_pending: false,
      state: 'bind_ready',
      bind_ready: true,
      stage: '已创建飞书任务，等待身份绑定',
    }),
  );
}

/**
 * Fails when a prepared product couldn't lend its facts to a round. Once it has its record, nobody can change what is missing.
 */
export function requireLendable({ preparation }: Service, job: ListingJob, draft: Draft): void {
  if (job.preparation) captureInputs({ ...job, preparation: preparation.confirmed(job, draft) }, draft);
}

export function bindAnswer({ id, record_id, state, stage }: ListingJob): BindAnswer {
  return { id, record_id, state, stage, bind_ready: true };
}
