import { setTimeout as pause } from 'node:timers/promises';
import type { ReviewOrder } from '../../../contract/images/reviews.ts';
import { MODEL_BUSY, REVISION_CONFLICT } from '../../../contract/recognized-messages.ts';
import { messageOf } from '../../../platform/failure.ts';
import { refuse } from '../../../platform/refusal.ts';
import { type Connector, isStopping } from '../connector-options.ts';
import type { ConnectorPlan } from '../plan-fields.ts';
import { readJob } from '../product-order.ts';

/** Long enough for the texts and checks of other products, with which the same model may be busy. */
const LONGEST_WAIT_MS = 30 * 60_000;
/** Each try sends the pictures again. */
const BETWEEN_TRIES_MS = 3000;

/** A model that hasn't answered by then may still do so, and charge for it. */
export const REVIEW_LIMIT_MS = 300_000;

/**
 * Asks a model through the sidecar. The seller works on meanwhile: a question for an earlier revision of the listing, or for a
 * model that is busy, is refused before a model gets it, so it is asked again.
 */
export async function askReviewer<Context, Answer>(
  connector: Connector,
  { id: plan_id, job_id, builder_id }: Pick<ConnectorPlan, 'id' | 'job_id' | 'builder_id'>,
  context: Context,
  send: (order: ReviewOrder<Context>) => Promise<Answer>,
): Promise<Answer> {
  const until = Date.now() + LONGEST_WAIT_MS;
  for (;;) {
    const { revision = 0 } = await readJob(connector, job_id).catch(cause => {
      // Only a refusal says that no model was asked.
      throw Object.assign(refuse(messageOf(cause)), { cause });
    });
    try {
      return await send({ id: builder_id, revision, context });
    } catch (error) {
      const isEarly = [REVISION_CONFLICT, MODEL_BUSY].some(refusal => messageOf(error).includes(refusal));
      if (!isEarly || Date.now() > until || isStopping(plan_id, connector)) throw error;
      await pause(BETWEEN_TRIES_MS);
    }
  }
}
