import { isDeepStrictEqual } from 'node:util';
import type { ImageProfile } from '../../contract/images/channels.ts';
import { plainPurpose } from '../../contract/images/drawn-images.ts';
import type { PlanIssue } from '../../contract/images/production.ts';
import { type ImageInProduction, type ImageSlot, KIND_NAMES } from '../../contract/images/suite.ts';
import type { ProductionInput } from '../../contract/products/orders.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import { planningContext } from '../design/planning-context.ts';
import { validateCounts, validateSlot } from '../design/sop-image-director/index.ts';
import { ROLE_LABELS } from '../design/sop-image-director/roles.ts';
import { modelOf } from '../providers/sop-seedream-flash.ts';
import { type ConnectorPlan, plannedImage } from './plan-record.ts';
import { numberOf, problemText } from './problem-texts.ts';
import { requireSuite, templateIssue } from './template-plan.ts';

/** What an image is for, as it was designed. */
export type SlotBinding = Record<
  'role' | 'role_label' | 'image_type' | 'persuasion_stage' | 'main_decision_task' | 'visual_dna_id',
  string | null
>;

const UNFILLED = /^\s*(|unknown|undefined|null)\s*$/i;
const SKU_NEEDS_INPUT = 'sku_needs_input';
const NEEDS_INPUT = '这张图片还缺少资料，请先补充';

export function slotBinding(
  slot: Omit<ImageInProduction, 'state' | 'prompt_bundle' | 'production'>,
): SlotBinding {
  const { recipe } = slot;
  const design = recipe?.design;
  const role = slot.role ?? design?.role ?? recipe?.role;
  return {
    role: role ?? null,
    role_label: slot.role_label ?? (role && ROLE_LABELS[role]) ?? null,
    image_type: slot.image_type ?? null,
    persuasion_stage: slot.persuasion_stage ?? design?.persuasion_stage ?? null,
    main_decision_task: slot.main_decision_task ?? design?.main_decision_task ?? null,
    visual_dna_id: slot.visual_dna_id ?? design?.visual_dna?.id ?? null,
  };
}

/** What an image is for, in the seller's words. */
export function labelOf(slot: Parameters<typeof slotBinding>[0]): string {
  if (slot.kind === 'sku') return KIND_NAMES.sku;
  return slotBinding(slot).role_label ?? slot.label ?? plainPurpose(slot);
}

/** Fails when the seller has agreed to another state of the plan. */
export function requireShown(
  { approval_digest }: Pick<ConnectorPlan, 'approval_digest'>,
  plan: ConnectorPlan,
): void {
  if (approval_digest !== plan.approval_digest) throw refuse('图片规划刚刚有改动，请看过后再开始做图');
}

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
    if (design_qa_version !== 2) return unbound;
    return [...unbound, { code: 'count_contract_missing', reason: '图片规划不完整，请重新规划图片' }];
  }
  try {
    validateCounts(count_contract, slots, '图片计划');
    if (input) {
      if (!isDeepStrictEqual(plainOf(input.count_contract), plainOf(count_contract)))
        throw refuse('连接器数量合同与冻结请求不一致');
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
    if (slot.recipe?.image_system_version !== 2 || slot.production.method.startsWith('local_'))
      throw refuse('V2图片槽禁止本地最终制作');
    validateSlot(plannedImage(slot), context);
  }
}

/**
 * Fails when the channel makes other images now than the seller has agreed to. Its key and the hosts of its pictures can
 * change: often that is what saves a paid image.
 */
export function checkProfileDrift({ profile }: ConnectorPlan, channels: ImageProfile[]): void {
  const current = channels.find(({ id }) => id === profile.id);
  if (!current || current.enabled === false)
    throw refuse(`图片渠道“${profile.name}”已删除或停用，请先恢复这个渠道`);
  const isSame =
    current.protocol === profile.protocol &&
    current.base_url === profile.base_url &&
    modelOf(current) === modelOf(profile);
  if (!isSame) throw refuse(`图片渠道“${profile.name}”换了服务或模型，请改回原来的设置，再继续做图`);
}

/** As it is after it was stored. */
function plainOf(value: unknown): unknown {
  return JSON.parse(JSON.stringify(value ?? null));
}
