/*
 * Turns what a plan and its slots have recorded into problems, each with a category and a next
 * action. Every picture is asked first, parts included. Only when none of them has a problem does
 * the state of the plan give one, and a plan without either yields an empty list. The retry flag
 * is added at the end in one place, as false for all of them.
 */
import type { FailureReason, ImagePlanState } from '../../contract/images/making.ts';
import { withParts } from '../../contract/images/painted-parts.ts';
import type { ConnectorPlan, ConnectorSlot } from './plan-fields.ts';

/** A problem of the product's facts or photos. The seller settles it there, not in the images. */
const FACT_CODE = /^(sku_|product_primary|standard_hero_primary|detail_fact|t1_.*fact)/;

type Problem = Omit<FailureReason, 'automatic_retry_allowed'>;

/** Why a plan can't go on, and what the seller can do about each reason. */
export function classifyFailureReasons(plan: ConnectorPlan): FailureReason[] {
  if (plan.state === 'accepted') return [];
  const found = withParts(plan.slots).flatMap(slot => problemsOf(slot, plan));
  return (found.length > 0 ? found : stopped(plan)).map(problem => ({
    ...problem,
    automatic_retry_allowed: false,
  }));
}

/**
 * The issue is spread first, so the slot, category and next action set here win over its own. A
 * code such as sku_missing ends as fact_or_reference, one such as layout as general.
 */
function ofIssue(issue: ConnectorSlot['failure_reasons'][number], slot_id: string): Problem {
  const isFact = FACT_CODE.test(issue.code);
  return {
    ...issue,
    slot_id,
    category: isFact ? 'fact_or_reference' : 'general',
    next_action: isFact ? 'confirm_facts_and_references' : 'review_plan',
  };
}

function problemsOf(slot: ConnectorSlot, { state: planState }: ConnectorPlan): Problem[] {
  const { id: slot_id, state, asset, review, error = '', provider_diagnostic: diagnostic } = slot;
  const problems: Problem[] = slot.failure_reasons.map(issue => ofIssue(issue, slot_id));
  // A diagnostic explains a stop only as long as no picture came. Once one is stored or received,
  // it is out of date.
  if (diagnostic && !asset && state !== 'received') {
    const isRejected = diagnostic.result_state === 'rejected';
    problems.push({
      slot_id,
      code: isRejected ? 'provider_rejected' : 'provider_result_unknown',
      category: isRejected ? 'provider' : 'unknown',
      reason: error || diagnostic.provider_message || diagnostic.category_label || '图片服务结果需要核对',
      next_action: diagnostic.next_action,
      provider_diagnostic: diagnostic,
    });
  }
  // The checks don't exclude each other: a slot that is submitting and has a diagnostic gets both
  // problems.
  if (state === 'submitting')
    problems.push({
      slot_id,
      code: 'provider_submission_unknown',
      category: 'unknown',
      reason: '可能已经扣费，但没有收到图片',
      next_action: 'reconcile_original_provider_attempt',
    });
  if (state === 'qa_unknown')
    problems.push({
      slot_id,
      code: 'quality_result_unknown',
      category: 'unknown',
      reason: '原质量复核结果未知，先核对原调用，不能重复质检',
      next_action: 'reconcile_original_quality_call',
    });
  // While the plan isn't held for a person, a failed image may still be made again, so it isn't
  // reported yet.
  const isHeld = planState === 'manual_review' || planState === 'needs_review';
  if (asset && review?.passed === false && isHeld)
    problems.push({
      slot_id,
      code: 'quality_rejected',
      category: 'quality',
      reason: review.checks.issues.join('；') || '图片没有通过检查',
      next_action: 'review_image',
    });
  return problems;
}

const PERSON_DECIDES = {
  code: 'manual_review_required',
  category: 'review',
  next_action: 'review_plan_before_resume',
} as const;

/**
 * A state that isn't listed, such as planned, gives no problem at all.
 */
const STOPPED: Partial<Record<ImagePlanState, Pick<Problem, 'code' | 'category' | 'next_action'>>> = {
  uncertain: {
    code: 'execution_result_unknown',
    category: 'unknown',
    next_action: 'reconcile_original_provider_attempt',
  },
  paused: { ...PERSON_DECIDES, code: 'execution_paused' },
  manual_review: PERSON_DECIDES,
  needs_review: PERSON_DECIDES,
};

/** None of its images says why it has stopped. */
function stopped({ state, error }: ConnectorPlan): Problem[] {
  const end = STOPPED[state];
  return end ? [{ ...end, slot_id: '', reason: error || '当前图片计划需要人工核对' }] : [];
}
