import type { Payload } from '../../contract/commands/index.ts';
import type { JobView } from '../../contract/jobs.ts';
import { refuse } from '../../platform/refusal.ts';
import { matchesSnapshot } from '../../workbench/plan/builder-snapshot.ts';
import { keepsImages } from '../../workbench/preparation/readiness.ts';
import type { Service } from './service.ts';

const NOT_READY = '商品方案尚未准备好发布';

/** Whether a draft may be published from its page. One that belongs to an adopted product plan must be ready there. */
export async function checkPublish(
  { jobs, preparation }: Service,
  { builder_id }: Payload,
): Promise<{ linked: false } | { linked: true; publish_ready: true }> {
  const job = jobs
    .all()
    .find(job => job.builder_id === builder_id && job.preparation?.operation_plan?.adopted_version);
  if (!job) return { linked: false };
  // Its plan may be publishing it at this moment.
  if (jobs.idsInWork().has(job.id)) throw refuse('商品正在处理中，请稍后再试');
  const obstacle = obstacleTo(await preparation.view(job));
  if (obstacle) throw refuse(obstacle);
  await preparation.gate(job);
  return { linked: true, publish_ready: true };
}

function obstacleTo(view: JobView): string | undefined {
  const { listing_handoff: handoff, operation_plan: plan } = view.preparation ?? {};
  if (plan?.adopted_version?.product_plan_only !== true) return obstacleToFullPlan(view);
  return handoff?.ready && handoff.publish_ready ? undefined : handoff?.reason || NOT_READY;
}

/**
 * A plan that was adopted with its stores is published by itself. When that has stopped, the seller can go on by hand, but
 * only with what was adopted.
 */
function obstacleToFullPlan({ builder_id, form, preparation = {} }: JobView): string | undefined {
  const { operation_plan: plan = {}, execution_ready_plan, requests = {} } = preparation;
  const { adopted, adopted_version: version, image_request_id = '' } = plan;
  if (!adopted || !version || !form || execution_ready_plan?.state !== 'adopted') return NOT_READY;
  if (version.builder_id !== builder_id || !matchesSnapshot(version, adopted, form))
    return '商品草稿与已采用的方案不同，请先改回一致，或重新采用方案';
  const hasImages = keepsImages(preparation) || requests[image_request_id]?.state === 'completed';
  return hasImages ? undefined : '商品图片还没有全部完成，请等图片完成后再发布';
}
