import type { JobView } from '../../../../contract/jobs.ts';
import { asList, isFilled } from '../../../../contract/payload.ts';
import type { PlanProposal } from '../../../../contract/plan-proposal.ts';
import { canonicalDigest } from '../../../../platform/digest.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { ruleHits, ruleWords } from '../../../plan/sop-product-plan/index.ts';
import { markChanged } from '../../changes.ts';
import { assertAttachmentsUnchanged } from '../../files.ts';
import { plannedProduct } from '../../planned-images.ts';
import { viewProduct } from '../../view.ts';
import { type Action, ask, assertEditVersions, type Services, type Work } from '../../work.ts';
import { draftToFill, fillDraft } from '../adopt/fill-draft.ts';
import { revisePlan } from '../revise.ts';
import { checkProduct } from './check-product.ts';
import { completePlan, planTexts } from './complete.ts';
import { designedProposal } from './images.ts';
import { planOrder } from './order.ts';
import { previousPlan } from './parts.ts';
import { type GenerationRequest, readRequest, requestDigest } from './request.ts';

/** A question to a model, and its answer. Without one, the plan was there already. */
interface Proposal {
  request: GenerationRequest;
  /** Of all that the answer was made from. */
  digest: string;
  answer?: PlanProposal;
}

/**
 * Has a plan proposed for the product, or a part of it. The model can take minutes, so the product isn't kept from others
 * meanwhile. Each answer is paid for: who asks the same again gets the same plan.
 */
export const generatePlan: Action = (services, id, body) =>
  services.joinRepeats(canonicalDigest([id, body]), () =>
    ask(askForPlan, keepPlan, 'own')(services, id, body),
  );

async function askForPlan(work: Work, services: Services): Promise<Proposal> {
  const { job } = work;
  const { preparation } = job;
  const draft = draftToFill(work);
  const request = await readRequest({ ...work, draft }, services);
  const digest = requestDigest(preparation, draft, request);
  const { request_digest, unfinished_proposal: unfinished } = preparation.operation_plan ?? {};
  if (request_digest === digest) return { request, digest };
  await assertCurrent(work, services);
  if (unfinished?.request_digest === digest) return { request, digest, answer: unfinished.answer };

  const current = { ...work, draft };
  checkProduct(current, services, request);
  const previous = previousPlan(preparation);
  if (request.is_designed)
    return { request, digest, answer: designedProposal(plannedProduct(job, draft), previous, request) };
  const order = await planOrder(current, services, request, previous);
  return { request, digest, answer: await services.invoke('builder.sop_plan', order) };
}

/** Makes the answer a plan that the seller can look at. Nothing changes when the answer can't be used. */
async function keepPlan(
  work: Work,
  services: Services,
  { request, digest, answer }: Proposal,
): Promise<JobView> {
  const { job, persist } = work;
  const { preparation } = job;
  const draft = draftToFill(work);
  const present = requestDigest(preparation, draft, request);
  if (preparation.operation_plan?.request_digest === present) return viewProduct(services, job, work.draft);
  await assertCurrent(work, services);
  if (!answer || present !== digest) throw refuse('资料版本冲突，请重新打开当前任务');

  const next = { ...work, draft, job: structuredClone(job) };
  const { plan, issues, has_new } = await planTexts(next, services, request, answer);
  let current = work.draft;
  if (request.fills_draft && has_new && !preparation.operation_plan?.adopted) {
    // Nothing is saved for a plan that is refused.
    const complete = completePlan(structuredClone(next.job), draft, plan, request);
    const record = { ...preparation.operation_plan, unfinished_proposal: { request_digest: digest, answer } };
    preparation.operation_plan = record;
    const filling = { work, services, record, product: plannedProduct(job, draft), plan: complete };
    current = await fillDraft(filling, {
      keeps_sku_texts: plan.sku_copy_review !== undefined || !plan.sku_copy?.length,
    });
  }
  preparation.copy_skills = next.job.preparation.copy_skills;
  const proposed = completePlan(job, current, plan, request);
  const rule_words = ruleWords(answer.rule_words);
  const { scope, content: instruction } = request;
  const { model, image_analysis, reference_review } = answer;
  const before = preparation.operation_plan;
  revisePlan(
    job,
    {
      ...{ state: '待审核方案', scope, instruction, model, proposed, rule_words },
      reference_strategy: preparation.reference_strategy ?? 'optimized',
      request_digest: requestDigest(preparation, current, request),
      review_issues: [...asList(answer.review_issues).filter(isFilled), ...issues],
      rule_hits: ruleHits(proposed, rule_words),
      visual_reference_ids: answer.visual_reference_ids ?? [],
      image_analysis:
        (scope === 'full' || scope === 'images' ? image_analysis : before?.image_analysis) ?? null,
      reference_review: reference_review ?? before?.reference_review ?? null,
      remaining: (preparation.plan_source ?? preparation.source_fallback)?.pending ?? [],
      created_at: new Date().toISOString(),
      unfinished_proposal: undefined,
      filled_draft: undefined,
    },
    { source: 'product_plan.generate', generated_by: model ?? 'builder.sop_plan' },
  );
  if (current !== work.draft) markChanged(job, current);
  await persist();
  return viewProduct(services, job, current);
}

/** The client has seen the latest product, and the seller's files are as they were added. */
async function assertCurrent(work: Work, { root, known }: Services): Promise<void> {
  assertEditVersions(work);
  await assertAttachmentsUnchanged(root, work.job, known);
}
