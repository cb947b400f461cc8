import { IMAGES_FINISHED, type ProgressStatus } from '../../contract/products/orders.ts';
import { messageOf } from '../../platform/failure.ts';
import { Refusal } from '../../platform/refusal.ts';
import type { Connector } from './connector-options.ts';
import type { ConnectorPlan } from './plan-fields.ts';
import { actOn } from './product-order.ts';

/** To tell a product how its images are, when it can't be reached. */
const MOST_TRIES = 60;
const BETWEEN_TRIES_MS = 2000;

/** Tells the product how its images stand now that nobody works on them, if it still wants them. */
export async function tellProduct(connector: Connector, plan: ConnectorPlan): Promise<void> {
  // Without the sidecar, the product can't be reached. It is back soon, and nobody waits for it.
  if (!(await isTold(connector, plan))) void tellLater(connector, plan);
}

async function tellLater(connector: Connector, plan: ConnectorPlan): Promise<void> {
  for (let tries = 0; tries < MOST_TRIES; tries += 1) {
    await new Promise(resolve => setTimeout(resolve, BETWEEN_TRIES_MS).unref());
    // The seller may have gone on with it already.
    const isPast = connector.isClosing() || connector.plans.read(plan.id).state !== plan.state;
    if (isPast || (await isTold(connector, plan))) return;
  }
}

/** A refusal is an answer, too. */
async function isTold(connector: Connector, plan: ConnectorPlan): Promise<boolean> {
  return postJobStatus(connector, plan, ...progressAt(plan)).then(
    () => true,
    ({ cause }) => cause instanceof Refusal,
  );
}

function progressAt({ state, error = '' }: ConnectorPlan): [ProgressStatus, string] {
  if (state === 'ready') return ['manual_review', IMAGES_FINISHED];
  if (state === 'manual_review') return ['manual_review', error];
  if (state === 'uncertain') return ['uncertain', error];
  return error ? ['failed', error] : ['paused', '已暂停'];
}

/** Tells the product how far its images are. It refuses when they aren't wanted any more. */
export async function postJobStatus(
  connector: Pick<Connector, 'service'>,
  { job_id, request_id, producer }: ConnectorPlan,
  status: ProgressStatus,
  evidence: string,
): Promise<void> {
  await actOn(connector, job_id, 'progress', { request_id, producer, status, evidence }).catch(cause => {
    throw Object.assign(new Refusal(`商品现在不能接收图片：${messageOf(cause)}`), { cause });
  });
}
