import type { PlanProposal } from '../../../../contract/plan-proposal.ts';
import { assertAttachmentsUnchanged } from '../../files.ts';
import { plannedProduct } from '../../planned-images.ts';
import { requireProduct } from '../../record.ts';
import { assertEditVersions, type Services, type Work } from '../../work.ts';
import { draftToFill } from '../adopt/fill-draft.ts';
import { checkProduct } from './check-product.ts';
import { designedProposal } from './images.ts';
import { planOrder } from './order.ts';
import { previousPlan } from './parts.ts';
import { type GenerationRequest, readRequest, requestDigest } from './request.ts';

export interface Answered {
  request: GenerationRequest;
  /** Of all that the answer was made from. */
  digest: string;
  /** Undefined when the product has the plan already. */
  answer?: PlanProposal;
}

/** Gets an answer to the request. No model is asked for one that was paid for before. */
export async function askForPlan(work: Work, services: Services): Promise<Answered> {
  const { job } = work;
  const { operation_plan, unused_proposal: unused } = job.preparation;
  const current = { ...work, draft: draftToFill(work) };
  const request = await readRequest(current, services);
  const digest = requestDigest(job.preparation, current.draft, request);
  if (operation_plan?.request_digest === digest) return { request, digest };

  await assertCurrent(work, services);
  if (unused?.request_digest === digest) return { request, digest, answer: unused.answer };
  checkProduct(current, services, request);
  const previous = previousPlan(job.preparation);
  if (request.is_designed) {
    const product = plannedProduct(job, current.draft);
    return { request, digest, answer: designedProposal(product, previous, request) };
  }
  const order = await planOrder(current, services, request, previous);
  const answer = await services.invoke('builder.sop_plan', order);
  await noteAnswer(services, job.id, { request_digest: digest, answer });
  return { request, digest, answer };
}

/** The client has seen the latest product, and the seller's files are as they were added. */
export async function assertCurrent(work: Work, { root, known }: Services): Promise<void> {
  assertEditVersions(work);
  await assertAttachmentsUnchanged(root, work.job, known);
}

/** Much can go wrong before the answer is a plan. Other changes of the product since don't matter. */
function noteAnswer(
  { jobs }: Services,
  id: string,
  unused_proposal: { request_digest: string; answer: PlanProposal },
): Promise<unknown> {
  return jobs.inTurn(id, async save => {
    const job = structuredClone(jobs.get(id));
    requireProduct(job);
    await save({ preparation: { ...job.preparation, unused_proposal } });
  });
}
