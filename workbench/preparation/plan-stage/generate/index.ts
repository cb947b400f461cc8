/*
 * Turns a model's answer into the product's proposed plan, or refuses it and leaves the product as
 * it was. The question is asked first, and by the time the answer arrives the product may have
 * changed, so its digest and the part to be replaced are compared again. The answer is then tried
 * out on copies of the job. Only when it holds are the draft, the text records and the plan record
 * changed, the stored answer dropped and everything saved at once.
 */
import { asList, asText, isFilled, isRecord } from '../../../../contract/payload.ts';
import type { ProductView } from '../../../../contract/products/listing-jobs.ts';
import type { ProductPlan, ProductPlanRecord, ProposalNotes } from '../../../../contract/products/plan.ts';
import type { PlanProposal } from '../../../../contract/products/plan-proposal.ts';
import { same } from '../../../../platform/digest.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { ruleHits, ruleWords } from '../../../plan/sop-product-plan/index.ts';
import { markChanged } from '../../changes.ts';
import { forgetAnswer, unlessRefused } from '../../paid-text-answers.ts';
import { plannedProduct } from '../../planned-images.ts';
import { viewProduct } from '../../product-view.ts';
import type { Preparation, ProductDraft } from '../../record.ts';
import { judgeTitle } from '../../title-check.ts';
import { ask, assertEditVersions, type Services, type Work } from '../../work.ts';
import { draftToFill, fillDraft } from '../fill-draft.ts';
import { type RevisedRecord, revisePlan } from '../revise.ts';
import { type Answered, askForPlan, purposeOf } from './ask-for-plan.ts';
import { completePlan, planTexts } from './complete-plan.ts';
import { concernsImages, type GenerationRequest, requestDigest } from './generation-request.ts';
import { replacedPart } from './replaced-parts.ts';

/**
 * Has a plan proposed for the product, or a part of it. The model can take minutes, so the product isn't kept from others
 * meanwhile. Each answer is paid for: who asks the same again gets the same plan.
 */
export const generatePlan = ask(askForPlan, keepPlan, 'own');

/** Makes the answer a plan that the seller can look at. */
async function keepPlan(work: Work, services: Services, answered: Answered): Promise<ProductView> {
  const { job, persist } = work;
  const { preparation } = job;
  const { request, digest, answer, replaced } = answered;
  // The digest is taken from the draft as it would be filled, not from work.draft.
  const draft = draftToFill(work);
  const present = requestDigest(preparation, draft, request);
  // Comes before the version check on purpose: a page with old revisions still gets the plan it
  // asked for, without a conflict.
  if (preparation.operation_plan?.request_digest === present) return viewProduct(services, job, work.draft);
  assertEditVersions(work);
  // A changed form, fact or photo gives another digest, and the answer was written for the old
  // one.
  if (!answer || present !== digest) throw refuse('资料版本冲突，请重新打开当前任务');
  // The answer is kept for the next request.
  if (!same(replacedPart(preparation, request.scope), replaced))
    throw refuse('生成时方案有改动，你的修改都保留着。要用新生成的内容，请再生成一次');

  // Nothing changes for an answer that can't be used.
  const next: Work = { ...work, draft, job: structuredClone(job) };
  // completePlan gets yet another copy, so this trial leaves no traces in next. Its result is used
  // only to fill the draft.
  const { texts, complete } = await unlessRefused(work, purposeOf(request), () => {
    const texts = planTexts(next, services, request, answer);
    return { texts, complete: completePlan(structuredClone(next.job), draft, texts.plan, request) };
  });
  await checkTitle(next, services);
  // The draft is filled only by a whole plan with new texts, and never once a plan has been
  // adopted, since the listing then belongs to that plan.
  const isNew = request.fills_draft && texts.has_new && !preparation.operation_plan?.adopted;
  const current = isNew ? await fillNewDraft({ ...work, draft }, services, complete) : work.draft;

  preparation.copy_skills = next.job.preparation.copy_skills;
  // Completed a second time, now on the real job and with the draft as it was filled, so that the
  // plan matches what is saved.
  const proposed = completePlan(job, current, texts.plan, request);
  // The digest is taken again because filling has changed the form. With the earlier digest, the
  // same request wouldn't find this plan.
  const changes: RevisedRecord & ProposalNotes = {
    ...recordOf(preparation, request, answer, proposed),
    request_digest: requestDigest(preparation, current, request),
    review_issues: [...asList(answer.review_issues).filter(isFilled), ...texts.issues],
    filled_draft: undefined,
  };
  const generated_by = asText(answer.model) || 'builder.sop_plan';
  revisePlan(job, changes, { source: 'product_plan.generate', generated_by });
  // The answer may go only once its plan is in the job. Both changes are saved together below, so
  // a stop before that loses neither.
  forgetAnswer(job, purposeOf(request));
  if (isNew) markChanged(job, current);
  await persist();
  return viewProduct(services, job, current);
}

/** A title that stores don't take can still be changed. */
async function checkTitle({ job, draft }: Work, services: Services): Promise<void> {
  const adopted = job.preparation.copy_skills?.title?.adopted;
  // Nothing to judge without an adopted title, and one that already has its verdict isn't judged
  // again.
  if (!adopted || adopted.title_rule) return;
  const verdict = await judgeTitle(services, draft, adopted.value);
  if (verdict.valid) adopted.title_rule = verdict;
}

function fillNewDraft(work: Work, services: Services, plan: ProductPlan): Promise<ProductDraft> {
  const { job, draft } = work;
  // The copy is put into the job before filling, so what fillDraft notes on the record lands in
  // the job. Without an earlier plan it starts empty.
  const record = { ...job.preparation.operation_plan };
  job.preparation.operation_plan = record;
  const filling = { work, services, record, product: plannedProduct(job, draft), plan };
  // The SKU texts in the draft stay when the plan wants them reviewed or has none to offer.
  const keeps_sku_texts = plan.sku_copy_review !== undefined || !plan.sku_copy?.length;
  return fillDraft(filling, { keeps_sku_texts });
}

/** How the plan came about. */
function recordOf(
  { operation_plan: before, reference_strategy = 'optimized', ...preparation }: Preparation,
  { scope, content }: GenerationRequest,
  answer: PlanProposal,
  proposed: ProductPlan,
): Pick<Required<ProductPlanRecord>, 'state' | 'proposed'> &
  Omit<ProposalNotes, 'request_digest' | 'review_issues'> {
  const { model, visual_reference_ids, reference_review } = answer;
  const { pending = [] } = preparation.plan_source ?? preparation.source_fallback ?? {};
  // A title request, for example, has no model look at the photos, so the analysis of the earlier
  // plan is carried over.
  const { image_analysis } = (concernsImages(scope) ? answer : before) ?? {};
  const rule_words = ruleWords(answer.rule_words);
  return {
    state: '待审核方案',
    scope,
    instruction: content,
    reference_strategy,
    proposed,
    model: isFilled(model) ? model : undefined,
    rule_words,
    rule_hits: ruleHits(proposed, rule_words),
    visual_reference_ids: asList(visual_reference_ids).filter(isFilled),
    image_analysis: isRecord(image_analysis) ? image_analysis : null,
    reference_review: isRecord(reference_review) ? reference_review : (before?.reference_review ?? null),
    remaining: pending,
    created_at: new Date().toISOString(),
  };
}
