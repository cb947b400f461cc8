/*
 * Plans and then runs the images of an adopted plan with two commands to the connector. The answer
 * is undefined when no images are due; errors go to the caller, which reports them as a `blocked`
 * start.
 */
import type { CommandType, Payload } from '../../contract/commands/index.ts';
import type { ImageStart, JobView } from '../../contract/jobs.ts';
import type { ImageConnector } from './index.ts';

/** What the start reads of the connector's answers. */
interface PlannedImages {
  id: string;
  approval_digest: string;
  profile: { id: string; protocol: string; model: string };
}

interface ImageRun {
  state: string;
  /** The seller declined the run. */
  cancelled?: boolean;
}

/** Starts the images that an adopted plan asks for, through the very channel that it was adopted with. */
export async function startBoundImages(
  job: JobView,
  imageConnector: () => ImageConnector,
): Promise<ImageStart | undefined> {
  const { operation_plan: plan, requests = {} } = job.preparation ?? {};
  const profile = plan?.adopted_version?.image_profile;
  const request = requests[plan?.image_request_id ?? ''];
  if (!profile || plan?.adopted?.execution_policy?.ai_image_generation !== true) return undefined;
  // A request in another state, such as `claimed`, isn't started a second time.
  if (request?.state !== 'pending') return undefined;

  // Asked for only now, so a job with no images due needs no connector.
  const connector = imageConnector();
  const send = (type: CommandType, payload: Payload) => connector.dispatch(type, payload);

  const profile_id = profile.id;
  const planned = (await send('sop.image_plan', {
    id: job.id,
    request_id: request.id,
    profile_id,
  })) as PlannedImages;
  const { id, protocol, model } = planned.profile;
  // Compared before the run is sent: if `m1` was adopted but `m2` comes back, it stops here
  // without making images.
  if (id !== profile_id || protocol !== profile.protocol || model !== profile.model)
    throw new Error('图片通道在方案采用后已变更，请核对通道后手动开始生成图片');

  const { id: plan_id, approval_digest } = planned;
  const run = (await send('sop.image_run', { plan_id, approval_digest })) as ImageRun;
  // A declined run can still report a state such as `planned`, so `cancelled` is looked at first.
  return { plan_id, profile_id, state: run.cancelled ? 'cancelled' : run.state };
}
