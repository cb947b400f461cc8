import { isRecord } from '../../../../contract/payload.ts';
import type { PlanOrder, PlanProposal } from '../../../../contract/plan-proposal.ts';
import type { ProductPlan } from '../../../../contract/product-plan.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { waitAtMost } from '../../../../platform/wait.ts';
import { assertAttachmentsUnchanged } from '../../files/index.ts';
import { plannedProduct } from '../../planned-images.ts';
import { requireProduct } from '../../record.ts';
import { assertEditVersions, type Services, type Work } from '../../work.ts';
import { draftToFill } from '../fill-draft.ts';
import { settledRows } from '../sku-texts.ts';
import { checkProduct } from './check-product.ts';
import { designedProposal } from './images.ts';
import { planOrder } from './order.ts';
import { previousPlan, replacedPart } from './parts.ts';
import { type GenerationRequest, readRequest, requestDigest } from './request.ts';

export interface Answered {
  request: GenerationRequest;
  /** Of all that the answer was made from. */
  digest: string;
  /** What the answer takes the place of, as it was when it was asked for. */
  replaced?: Partial<ProductPlan>;
  /** Undefined when the product has the plan already. */
  answer?: PlanProposal;
}

/** How long the seller waits for a model. */
const ANSWER_LIMIT_MS = 10 * 60_000;

/** Gets an answer to the request. No model is asked for one that was paid for before. */
export async function askForPlan(work: Work, services: Services): Promise<Answered> {
  const { job } = work;
  const { operation_plan, unused_proposal: unused } = job.preparation;
  const current = { ...work, draft: draftToFill(work) };
  const request = await readRequest(current, services);
  const digest = requestDigest(job.preparation, current.draft, request);
  if (operation_plan?.request_digest === digest) return { request, digest };

  await assertCurrent(work, services);
  const replaced = replacedPart(job.preparation, request.scope);
  const answered = { request, digest, replaced };
  if (unused?.request_digest === digest) return { ...answered, answer: unused.answer };
  checkProduct(current, services, request);
  const previous = previousPlan(job.preparation);
  if (request.is_designed) {
    const texts = { ...previous, sku_copy: settledRows(current, previous ?? {}) };
    return { ...answered, answer: designedProposal(plannedProduct(job, current.draft), texts, request) };
  }
  const order = await planOrder(current, services, request, previous);
  const ask = () => waitAtMost(ANSWER_LIMIT_MS, askModel(services, job.id, digest, order));
  const answer = await services.joinRepeats(`${job.id} ${digest}`, ask);
  if (!answer) throw refuse('模型一直没有答复，请稍后重新生成方案');
  return { ...answered, answer };
}

/** An answer that comes after the seller has given up is paid for, too. The same request gets it then. */
async function askModel(
  services: Services,
  id: string,
  request_digest: string,
  order: PlanOrder,
): Promise<PlanProposal> {
  const answer = await services.invoke('builder.sop_plan', order);
  if (!isRecord(answer)) throw refuse('商品方案的内容不完整，请重新生成方案');
  await noteAnswer(services, id, { request_digest, answer });
  return answer;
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
