import { tellProduct } from './execute-plan.ts';
import type { ConnectorPlan } from './plan-record.ts';
import type { Connector } from './surroundings.ts';

/**
 * After a start: finds out what has become of the plans that the last end of the program has cut off. Their products still
 * say that somebody makes their images.
 */
export async function recoverCutOffPlans(
  connector: Pick<Connector, 'plans' | 'service'>,
  found: (id: string) => Promise<ConnectorPlan>,
): Promise<void> {
  const cutOff = connector.plans.readAll().filter(({ state }) => state === 'working');
  for (const { id } of cutOff) {
    const plan = await found(id);
    // The seller may have gone on with it already.
    if (plan.state !== 'working') await tellProduct(connector, plan);
  }
}
