import type { Payload } from '../../contract/commands/index.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Service } from './service.ts';

/** Whether a draft may be published from its page. One that belongs to an adopted product plan must be ready there. */
export async function checkPublish(
  { jobs, preparation }: Service,
  { builder_id }: Payload,
): Promise<{ linked: false } | { linked: true; publish_ready: true }> {
  const job = jobs
    .all()
    .find(job => job.builder_id === builder_id && job.preparation?.operation_plan?.adopted_version);
  if (!job) return { linked: false };
  const handoff = (await preparation.view(job)).preparation?.listing_handoff;
  if (!handoff?.ready || !handoff.publish_ready) throw refuse(handoff?.reason || '商品方案尚未准备好发布');
  await preparation.gate(job);
  return { linked: true, publish_ready: true };
}
