import type { Draft } from '../../../../contract/listings/drafts.ts';
import type { ProductDraft, ProductJob } from '../../record.ts';
import { readDraft, type Services } from '../../work.ts';

/**
 * Sends a step that may reach a store; the caller has stored before that it does. An answer can be lost, so only the draft
 * tells whether the step was done. Without a draft, nobody knows.
 */
export async function sendOnce(
  services: Services,
  job: ProductJob,
  send: () => Promise<Draft>,
): Promise<{ draft?: ProductDraft; failure?: unknown }> {
  const failure = await send().then(
    () => undefined,
    error => error,
  );
  const draft = await readDraft(services, job).catch(() => undefined);
  return { draft, failure };
}
