import type { AdoptedProduct, ImageStart, ProductView } from '../../contract/products/listing-jobs.ts';
import { messageOf } from '../../platform/failure.ts';
import type { Host } from '../collaborators.ts';

type Adopt<P> = (payload: P, host: Host) => AdoptedProduct | Promise<AdoptedProduct>;

/** Adopts a plan, and then starts its images if it asks for them. The plan stays adopted when this fails. */
export function startImagesAfter<P extends object>(adopt: Adopt<P>): Adopt<P> {
  return async (payload, host) => {
    const job = await adopt(payload, host);
    if ('defer_production' in payload && payload.defer_production === true) return job;
    const image_auto_start = await startImages(job, host.invoke).catch(
      (error): ImageStart => ({ state: 'blocked', error: messageOf(error) }),
    );
    if (!image_auto_start) return job;
    return { ...job, image_auto_start } satisfies ProductView & { image_auto_start: ImageStart };
  };
}

/** Has the images made by the channel that the plan was adopted with. Every other one is refused. */
async function startImages(job: ProductView, invoke: Host['invoke']): Promise<ImageStart | undefined> {
  const { operation_plan: plan, requests = {} } = job.preparation;
  const profile_id = plan?.adopted_version?.image_profile?.id;
  const request = requests[plan?.image_request_id ?? ''];
  if (!profile_id || plan?.adopted?.execution_policy?.ai_image_generation !== true) return undefined;
  if (request?.state !== 'pending') return undefined;

  const planned = await invoke('sop.image_plan', { id: job.id, request_id: request.id, profile_id });
  const { id: plan_id, approval_digest } = planned;
  const run = await invoke('sop.image_run', { plan_id, approval_digest });
  return { plan_id, profile_id, state: run.cancelled ? 'cancelled' : run.state };
}
