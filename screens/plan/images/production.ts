import type { ConnectorPlanView } from '../../../contract/images/making.ts';
import { withParts } from '../../../contract/images/painted-parts.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { usePolled } from '../../kit/polling.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import { useAnswer } from '../../kit/use-answer.ts';
import { imageOrder } from '../image-source.ts';
import type { PlannedJob } from '../open-product/index.ts';

const POLL_MS = 3000;

/** All plans by which images of a product are or were made, without pictures. */
export async function readPlans(id: string): Promise<ConnectorPlanView[]> {
  return (await invokeInBackground('sop.image_status', { id }, READ_LIMIT)) as ConnectorPlanView[];
}

/** The same plan with its pictures. */
async function readPlan(plan_id: string): Promise<ConnectorPlanView> {
  return (await invokeInBackground('sop.image_status', { plan_id }, READ_LIMIT)) as ConnectorPlanView;
}

/** The plan that makes the images of the product as they are ordered now. */
function planInProduction(
  job: Pick<PlannedJob, 'preparation'>,
  plans: ConnectorPlanView[],
): ConnectorPlanView | undefined {
  const order = imageOrder(job);
  const own = plans.filter(({ request_id, replaced_by }) => request_id === order?.id && !replaced_by);
  // The seller may have looked at the costs of several channels.
  return own.findLast(({ state }) => state !== 'planned') ?? own.at(-1);
}

export interface Production {
  /** Undefined until they have been read. */
  plans?: ConnectorPlanView[];
  /** The one that makes the product's images now. */
  plan?: ConnectorPlanView;
  /** Small pictures of the finished images, by the id of their slot. */
  pictures: ReadonlyMap<string, string>;
  /** Why the last read has failed. */
  failure?: string;
  read(): Promise<void>;
}

/** Follows the images of a product while they are made. Their pictures are only read again when there are others. */
export function useProduction(job: PlannedJob): Production {
  const { content: plans, failure, read } = usePolled(POLL_MS, () => readPlans(job.id));
  const plan = plans && planInProduction(job, plans);
  const { id = '', slots = [] } = plan ?? {};
  const all = withParts(slots);
  const made = all.flatMap(({ asset }) => asset?.sha256 ?? []);
  const question = made.length > 0 ? JSON.stringify([id, made]) : null;
  const { content } = useAnswer(question, () => readPlan(id), id);
  const pictures = new Map(
    withParts(content?.slots ?? []).flatMap(({ id, asset, thumbnail }) => {
      const isCurrent = all.find(slot => slot.id === id)?.asset?.sha256 === asset?.sha256;
      return thumbnail && isCurrent ? [[id, thumbnail] as const] : [];
    }),
  );
  return { plans, plan, pictures, failure, read };
}
