import type { Payload } from '../../contract/commands/index.ts';
import type { ListingJob } from '../../contract/listing-jobs.ts';
import { refuse } from '../../platform/refusal.ts';
import { approveListing } from './approval.ts';
import { commitListing } from './create-product-record.ts';
import { failWith } from './jobs.ts';
import type { Service } from './service.ts';
import { Unanswered } from './time-limit.ts';

export type BindAnswer = Pick<ListingJob, 'id' | 'record_id' | 'state' | 'stage' | 'bind_ready'>;

/** Creates only the product record, so that multi-link rounds can be bound to it. Nothing is published. */
export async function prepareBind(service: Service, id: string, body: Payload): Promise<BindAnswer> {
  const { jobs } = service;
  return jobs.inTurn(id, async save => {
    const job = jobs.get(id);
    if (job.record_id && job.state === 'bind_ready' && job.bind_ready && !job.run_started) return answer(job);
    if (job.bind_pending) throw refuse('身份绑定准备结果未知，请先核对飞书记录；禁止重试');
    if (body.confirmed !== true) throw refuse('需要明确确认身份绑定准备');
    const approval = await approveListing(service, job, body.revision, 'prepare_bind');

    await save({ bind_pending: true, state: 'bind_pending', stage: '正在创建飞书商品记录' });
    const made = await commitListing(service, job, approval, 'builder.sop_prepare_commit').catch(error =>
      failWith(save, error, error instanceof Unanswered ? { state: 'needs_reconcile' } : {}),
    );
    const stage = '已创建飞书任务，等待身份绑定';
    return answer(await save({ ...made, bind_pending: false, state: 'bind_ready', bind_ready: true, stage }));
  });
}

function answer({ id, record_id, state, stage }: ListingJob): BindAnswer {
  return { id, record_id, state, stage, bind_ready: true };
}
