/*
 * Decides whether a plan can be made as it stands. Two functions collect issues and return them,
 * and two others turn such issues into a refusal that stops the caller. A v2 plan is measured by
 * its roles, its counts and its recipes, any other by the template rules. Only the comparison of
 * counts catches what a validator throws, and makes an issue of it.
 */
import { isDeepStrictEqual } from 'node:util';
import type { PlanIssue } from '../../contract/images/making.ts';
import type { ImageSlot } from '../../contract/images/planned-image.ts';
import type { ProductionInput } from '../../contract/products/orders.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import { planningContext } from '../design/planning-context.ts';
import { validateCounts, validateSlot } from '../design/sop-image-director/index.ts';
import { slotBinding } from './image-purpose.ts';
import { plannedImage } from './image-state.ts';
import type { ConnectorPlan } from './plan-fields.ts';
import { numberOf, problemText } from './problem-texts.ts';
import { requireSuite, templateIssue } from './template-plan.ts';

/**
 * Blank text counts as unfilled, and so do these words in any case: ' Unknown ' matches, 'unknown
 * role' doesn't.
 */
const UNFILLED = /^\s*(|unknown|undefined|null)\s*$/i;
const SKU_NEEDS_INPUT = 'sku_needs_input';
const NEEDS_INPUT = '这张图片还缺少资料，请先补充';

/** What keeps a plan from being made at all. With the order's input, the plan is also compared with that. */
export function v2PlanIssues(plan: ConnectorPlan, input?: ProductionInput): PlanIssue[] {
  const { v2, state, slots, count_contract, design_qa_version } = plan;
  if (!v2 || state === 'accepted') return [];
  const unbound = slots.flatMap((slot): PlanIssue | [] => {
    const binding = slotBinding(slot);
    const missing_fields = (['role', 'image_type'] as const).filter(key => UNFILLED.test(binding[key] ?? ''));
    if (missing_fields.length === 0) return [];
    const reason = '图片规划不完整，请重新规划图片';
    return { slot_id: slot.id, code: 'v2_role_binding_missing', reason, missing_fields };
  });
  if (!count_contract) {
    // Without a contract there is nothing to count. Only plans with design_qa_version 2 have to
    // have one.
    if (design_qa_version !== 2) return unbound;
    return [...unbound, { code: 'count_contract_missing', reason: '图片规划不完整，请重新规划图片' }];
  }
  try {
    validateCounts(count_contract, slots, '图片计划');
    if (input) {
      // Both sides go through JSON first. Otherwise a field that is undefined on one side and
      // absent on the other would make equal contracts differ.
      if (!isDeepStrictEqual(plainOf(input.count_contract), plainOf(count_contract)))
        throw refuse('连接器数量合同与冻结请求不一致');
      // The images of the order have to keep to the contract too. An order without an image_plan
      // is counted as having none.
      validateCounts(count_contract, input.image_plan ?? [], '冻结图片请求');
    }
  } catch (error) {
    const reason = `${messageOf(error)}；请回到当前图片规划处理数量合同`;
    return [...unbound, { code: 'v2_count_mismatch', reason }];
  }
  return unbound;
}

/** The images that the seller has to do something for first. */
export function planInputIssues({ slots, v2 }: ConnectorPlan, input: ProductionInput): PlanIssue[] {
  return slots.flatMap((slot): PlanIssue | [] => {
    const issue = v2 ? slot.needs_input && needsInput(slot) : templateIssue(plannedImage(slot), input);
    // An issue may bring its own sku_id, which replaces the first SKU of the slot. The slot_id
    // comes last, so it can't be replaced.
    return issue ? { sku_id: slot.sku_ids[0] ?? '', ...issue, slot_id: slot.id } : [];
  });
}

/** Fails as long as there are any. */
export function requireInputs(plan: ConnectorPlan, input: ProductionInput): void {
  const problems = planInputIssues(plan, input).map(({ slot_id: id = '', reason: error }) => {
    return { number: numberOf({ id }, plan.slots), error };
  });
  if (problems.length > 0) throw refuse(problemText(problems));
}

export function needsInput({
  kind,
  sku_ids,
  needs_processing,
}: Pick<ImageSlot, 'kind' | 'sku_ids' | 'needs_processing'>): PlanIssue {
  return {
    sku_id: sku_ids[0] ?? '',
    code: kind === 'sku' ? SKU_NEEDS_INPUT : 'v2_needs_input',
    reason: needs_processing || NEEDS_INPUT,
  };
}

/** Fails when an image isn't the one any more that was ordered. */
export function validateFrozenPlan(plan: ConnectorPlan, input: ProductionInput): void {
  if (!plan.v2) {
    if (input.image_content_version === 2) requireSuite(input);
    return;
  }
  const issues = v2PlanIssues(plan, input);
  if (issues.length > 0) throw refuse(issues.map(({ reason }) => reason).join('；'));
  const context = planningContext(input);
  for (const slot of plan.slots) {
    // A slot without a recipe is refused here as well, because undefined isn't 2.
    if (slot.recipe?.image_system_version !== 2 || slot.production.method.startsWith('local_'))
      throw refuse('V2图片槽禁止本地最终制作');
    validateSlot(plannedImage(slot), context);
  }
}

/** As it is after it was stored. */
function plainOf(value: unknown): unknown {
  // JSON.stringify gives undefined for undefined, on which JSON.parse would throw, so null takes
  // its place.
  return JSON.parse(JSON.stringify(value ?? null));
}
