import type { ReviewOrder } from '../../../contract/image-reviews.ts';
import type { ProductionInput } from '../../../contract/orders.ts';
import { REVISION_CONFLICT } from '../../../contract/phrases.ts';
import type { ProductFact } from '../../../contract/preparation.ts';
import { readUnchanged } from '../../../platform/digest.ts';
import { messageOf } from '../../../platform/failure.ts';
import { nativeImage } from '../../../platform/images.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { ConnectorPlan } from '../plan-record.ts';
import { type Connector, readJob } from '../surroundings.ts';

/** In pixels a side. Models see no more, and large photos would hold up everything else. */
const LARGEST = 2048;
const MOST_REPEATS = 3;

/**
 * Asks a model through the sidecar. The seller may change the listing meanwhile. A question for an earlier revision is refused
 * before a model gets it, so it is asked again.
 */
export async function askReviewer<Context, Answer>(
  connector: Connector,
  { job_id, builder_id }: ConnectorPlan,
  context: Context,
  send: (order: ReviewOrder<Context>) => Promise<Answer>,
  repeats = 0,
): Promise<Answer> {
  const { revision = 0 } = await readJob(connector, job_id);
  try {
    return await send({ id: builder_id, revision, context });
  } catch (error) {
    if (repeats === MOST_REPEATS || !messageOf(error).includes(REVISION_CONFLICT)) throw error;
    return askReviewer(connector, { job_id, builder_id } as ConnectorPlan, context, send, repeats + 1);
  }
}

/** A picture as a model sees it. Fails when the file isn't the one any more that it should be. */
export async function pictureUrl(path: string, sha256: string, changed: string): Promise<string> {
  const bytes = await readUnchanged(path, sha256);
  if (!bytes) throw refuse(changed);
  const picture = await nativeImage.decode(bytes, { width: LARGEST, height: LARGEST });
  return picture.dataUrl();
}

/** Those about SKUs repeat the SKUs' texts. */
export function reviewedFacts({ facts = [] }: ProductionInput): ProductFact[] {
  return facts.filter(({ status, matrix }) => status === 'confirmed' && !matrix);
}
