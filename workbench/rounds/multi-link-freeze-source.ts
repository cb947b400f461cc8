import type { Draft } from '../../contract/listings/drafts.ts';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import type { SourceCapture } from '../../contract/rounds/frozen-source.ts';
import { frozen } from '../../platform/frozen.ts';
import { refuse } from '../../platform/refusal.ts';
import { capture as captureSkus } from './multi-link-sku-input.ts';
import { capture as captureTitle } from './multi-link-title-input.ts';

type BoundJob = ListingJob & { record_id: string };

/** Whether rounds can be made of the product: it has its record, but isn't published. */
export function isBound(job: ListingJob): job is BoundJob {
  const { state, bind_ready, run_started, record_id } = job;
  return state === 'bind_ready' && Boolean(bind_ready && !run_started && record_id);
}

export function requireBound(job: ListingJob): asserts job is BoundJob {
  if (!isBound(job)) throw refuse('任务尚未准备好身份绑定');
}

/** Takes what a prepared product lends its rounds. */
export function capture(job: ListingJob, draft: Draft): SourceCapture {
  requireBound(job);
  const { id, builder_id, record_id } = job;
  if (builder_id !== draft.id) throw refuse('Builder身份与显式绑定不一致');
  const { title, sku } = captureInputs(job, draft);
  return frozen({
    contract: 'multi-link-freeze-source-v1',
    feishu_parent_record_id: record_id,
    source_job_id: id,
    builder_id,
    producer_digests: { title_input_v3: title.snapshot_digest, sku_input_v2: sku.snapshot_digest },
    title,
    sku,
  });
}

/** The same for a product that doesn't have its record yet. */
export function captureInputs(job: ListingJob, draft: Draft): Pick<SourceCapture, 'title' | 'sku'> {
  return { title: captureTitle(job, draft), sku: captureSkus(job, draft) };
}
