import type { Payload } from '../../contract/commands/index.ts';
import type { Draft } from '../../contract/listings/drafts.ts';
import { type JobView, type ListingJob, recordOf } from '../../contract/products/listing-jobs.ts';
import { keepsImages } from '../../contract/products/plan.ts';
import { refuse } from '../../platform/refusal.ts';
import { matchesSnapshot } from '../../workbench/plan/adopted-draft.ts';
import { readDraft } from './draft.ts';
import type { Service } from './service.ts';

/** With these, the seller publishes a draft from its page. The job notes them before they are sent. */
const STEPS = {
  'builder.commit': { commit_started: true },
  'builder.authorize': { authorize_started: true },
} satisfies Record<string, Partial<ListingJob>>;

export type PublishStep = keyof typeof STEPS;

const NOT_READY = '方案还不能上架，请到“核对与采用”处理列出的问题';
const NEWER_PLAN = '这个商品有新的方案，还没有采用。请先到“核对与采用”采用它，再上架';
const RESTORED = '这个商品以前提交过，可能是恢复了旧备份。请先到店铺后台核对；要重新上架，请点“复制为新商品”';

/** Whether a draft may be published from its page. One that belongs to an adopted product plan must be ready there. */
export async function checkPublish(
  service: Service,
  { builder_id }: Payload,
): Promise<{ linked: false } | { linked: true; publish_ready: true }> {
  const job = findJob(service, builder_id);
  if (!job || !isLinked(job)) return { linked: false };
  await requireReady(service, job);
  return { linked: true, publish_ready: true };
}

/** Publishes a draft from its page. Its job can't do the same meanwhile, and its product's plan knows of it afterwards. */
export async function publishDraft(service: Service, type: PublishStep, id: string): Promise<Draft> {
  const { jobs, invoke } = service;
  const found = findJob(service, id);
  if (!found) return invoke(type, { id });
  return jobs.inTurn(found.id, async save => {
    const job = jobs.get(found.id);
    const known = await requireReady(service, job);
    // Without a product, nothing is published unless the seller agrees each time.
    if (!job.preparation) return invoke(type, { id });
    // The answer to an earlier step may have been lost, with the record that it has made.
    const noted = await save({ ...recordOf(job, known), ...STEPS[type] });
    const draft = await invoke(type, { id });
    await save(recordOf(noted, draft));
    return draft;
  });
}

/** The job that a draft belongs to. Fails while somebody works on it: the job may be publishing the draft. */
function findJob({ jobs }: Service, builder_id: unknown): ListingJob | undefined {
  const job = jobs.all().find(job => job.builder_id === builder_id);
  if (job && jobs.idsInWork().has(job.id)) throw refuse('商品正在处理中，请稍后再试');
  return job;
}

/** Whether the draft follows an adopted version. Without one, the seller publishes what they like. */
function isLinked({ preparation }: ListingJob): boolean {
  return Boolean(preparation?.operation_plan?.adopted_version);
}

/** Returns the draft that may be published. */
async function requireReady(service: Service, job: ListingJob): Promise<Draft> {
  const { preparation } = service;
  const draft = await readDraft(service, job);
  // It was checked before it got its record, and can't be changed since. The seller only finishes what was begun.
  if (draft.state !== 'editing') return draft;
  if (job.record_id) throw refuse(RESTORED);
  if (!isLinked(job)) return draft;
  const view = await preparation.view(job, draft);
  const obstacle = obstacleTo(view);
  const isReviewed = view.preparation?.operation_plan?.state === '待审核方案';
  if (obstacle) throw refuse(isReviewed ? NEWER_PLAN : obstacle);
  const missing = new Set(view.preparation?.issues?.map(({ message }) => message));
  if (missing.size > 0) throw refuse(`请先在商品方案里补齐，再上架：${[...missing].join('；')}`);
  await preparation.gate(job);
  return draft;
}

function obstacleTo(view: JobView): string | undefined {
  const { listing_handoff: handoff, operation_plan: plan } = view.preparation ?? {};
  if (plan?.adopted_version?.product_plan_only !== true) return obstacleToFullPlan(view);
  return handoff?.publish_ready ? undefined : handoff?.reason || NOT_READY;
}

/**
 * A plan that was adopted with its stores is published by itself. When that has stopped, the seller can go on by hand, but
 * only with what was adopted.
 */
function obstacleToFullPlan({
  builder_id,
  commit_started,
  form,
  preparation = {},
}: JobView): string | undefined {
  const { operation_plan: plan = {}, execution_ready_plan, requests = {} } = preparation;
  const { adopted, adopted_version: version, image_request_id = '' } = plan;
  if (!adopted || !version || !form) return NOT_READY;
  // Whatever is planned next, a listing that may have been created already can be settled.
  if (execution_ready_plan?.state !== 'adopted' && !commit_started) return NOT_READY;
  if (version.builder_id !== builder_id || !matchesSnapshot(version, adopted, form))
    return '商品和已采用的方案不同，请改回一致，或重新采用方案';
  const hasImages = keepsImages(adopted) || requests[image_request_id]?.state === 'completed';
  return hasImages ? undefined : '商品图片还没有做好，请到“商品图片”继续，或改用自己的图';
}
