import type { ProductPlan } from '../../../../contract/products/plan.ts';
import type { PlanProposal } from '../../../../contract/products/plan-proposal.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { waitAtMost } from '../../../../platform/wait.ts';
import { paidAnswer } from '../../paid-text-answers.ts';
import { plannedProduct } from '../../planned-images.ts';
import { assertEditVersions, type Services, type Work } from '../../work.ts';
import { draftToFill } from '../fill-draft.ts';
import { settledRows } from '../sku-texts.ts';
import { checkProduct } from './check-product.ts';
import { type GenerationRequest, readRequest, requestDigest } from './generation-request.ts';
import { designedProposal } from './images-without-model.ts';
import { previousPlan, replacedPart } from './replaced-parts.ts';
import { planOrder } from './told-to-model.ts';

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
  const current: Work = { ...work, draft: draftToFill(work) };
  const request = await readRequest(current, services);
  const digest = requestDigest(job.preparation, current.draft, request);
  if (job.preparation.operation_plan?.request_digest === digest) return { request, digest };

  assertEditVersions(work);
  const replaced = replacedPart(job.preparation, request.scope);
  const answered: Answered = { request, digest, replaced };
  const previous = previousPlan(job.preparation);
  if (request.is_designed) {
    checkProduct(current, services, request);
    const texts: ProductPlan = { ...previous, sku_copy: settledRows(current, previous ?? {}) };
    return { ...answered, answer: designedProposal(plannedProduct(job, current.draft), texts, request) };
  }
  const asked = paidAnswer(services, job, purposeOf(request), digest, async () => {
    checkProduct(current, services, request);
    return services.invoke('builder.sop_plan', await planOrder(current, services, request, previous));
  });
  const answer = await waitAtMost(ANSWER_LIMIT_MS, asked);
  if (!answer) throw refuse('模型一直没有答复，请稍后重新生成方案');
  return { ...answered, answer };
}

export function purposeOf({ scope }: GenerationRequest): string {
  return `plan.${scope}`;
}
