import type { ConnectorPlanView } from '../../../contract/image-production.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import { imageOrder } from '../image-source.ts';
import type { PlannedJob } from '../open-product/index.ts';

/** All plans by which images of a product are or were made, without pictures. */
export async function readPlans(id: string): Promise<ConnectorPlanView[]> {
  return (await invokeInBackground('sop.image_status', { id }, READ_LIMIT)) as ConnectorPlanView[];
}

/** The same plan with its pictures. */
export async function readPlan(plan_id: string): Promise<ConnectorPlanView> {
  return (await invokeInBackground('sop.image_status', { plan_id }, READ_LIMIT)) as ConnectorPlanView;
}

/** The plan that makes the images of the product as they are ordered now. */
export function planInProduction(
  job: Pick<PlannedJob, 'preparation'>,
  plans: ConnectorPlanView[],
): ConnectorPlanView | undefined {
  const order = imageOrder(job);
  return plans.findLast(({ request_id, replaced_by }) => request_id === order?.id && !replaced_by);
}

/** Stops what is being made for a product after the image that is under way. What was paid is kept. */
export async function pauseImages(id: string): Promise<void> {
  const working = (await readPlans(id)).filter(({ state }) => state === 'working');
  for (const { id: plan_id } of working) await invokeInBackground('sop.image_pause', { plan_id }, READ_LIMIT);
}
