import {
  CLAIM_CLASSES,
  type ClaimClass,
  type ClaimSource,
  EVIDENCE_MODES,
  type EvidenceBinding,
  type EvidenceMode,
  type ImageDesign,
  type VisualDna,
} from '../../../contract/image-suite.ts';
import { isFilled, isRecord } from '../../../contract/payload.ts';
import { refuse } from '../../../platform/refusal.ts';
import { factText } from '../fact-texts.ts';

/** What an image claims, and how it proves that. */
export interface EvidenceContract {
  evidence_contract_version: 1;
  claim_class: ClaimClass;
  claim_source: ClaimSource[];
  evidence_mode: EvidenceMode;
  evidence_binding: EvidenceBinding[];
  visual_goal: string;
  text_goal: string;
}

/** What a design for a counted suite must have. */
const CORE = [
  'version',
  'design_qa_version',
  'role',
  'role_label',
  'image_type',
  'main_decision_task',
  'persuasion_stage',
  'pte',
  'visual_goal',
  'text_goal',
  'visual_evidence',
  'evidence_binding',
  'hard_fact_text',
  'marketing_copy',
  'allowed_text_exact',
  'adjacent_difference',
  'suite_copy_voice',
  'visual_dna',
] as const satisfies (keyof ImageDesign)[];

const TOLD = [
  'role',
  'role_label',
  'image_type',
  'main_decision_task',
  'persuasion_stage',
  'visual_goal',
  'text_goal',
  'suite_copy_voice',
  'framework',
] as const satisfies (keyof ImageDesign)[];

const TEXT_LISTS = ['hard_fact_text', 'marketing_copy', 'allowed_text_exact'] as const;

const SUITE = [
  'id',
  'digest',
  'suite_visual_direction',
  'color_dna',
  'background_art_direction',
  'lighting_dna',
  'camera_dna',
  'product_rendering_dna',
  'typography_dna',
  'graphic_language',
  'visual_signatures',
  'copy_voice',
  'scene_language',
  'negative_style',
] as const satisfies (keyof VisualDna)[];

/** A design for a counted suite is complete, or its image isn't worth its price. */
export function checkDesign(design: ImageDesign): void {
  const missing = CORE.filter(field => (design[field] ?? null) === null);
  if (missing.length > 0) throw refuse(`图片设计不完整，请重新规划本图。缺少：${missing.join('、')}`);
  if (design.design_qa_version !== 2) throw refuse('图片设计的版本已停用，请重新规划本图');
  const { pte, visual_dna, adjacent_difference } = design;
  if (
    TOLD.some(field => isUnknown(design[field])) ||
    [pte?.product, pte?.text, pte?.evidence].some(isUnknown)
  )
    throw refuse('图片设计有未确定的内容，请重新规划本图');
  for (const field of TEXT_LISTS)
    if (!Array.isArray(design[field]) || design[field].some(isUnknown))
      throw refuse(`V3图片设计文案字段无效：${field}`);
  const unknown = SUITE.filter(field => isUnknown(visual_dna[field]));
  if (unknown.length > 0) throw refuse(`V3图片设计Visual DNA缺少字段：${unknown.join('、')}`);
  if (!Array.isArray(adjacent_difference?.required_changes)) throw refuse('V3图片设计缺少相邻槽位差异要求');
}

/** Undefined for an image that has nothing to prove. */
export function evidenceContract(design: ImageDesign): EvidenceContract | undefined {
  const { evidence_contract_version: version, claim_class, claim_source, evidence_mode } = design;
  if (!version) return;
  const { evidence_binding, visual_goal = '', text_goal = '' } = design;
  if (version !== 1) throw refuse('图片证据的版本不受支持，请重新规划本图');
  if (!claim_class || !CLAIM_CLASSES.includes(claim_class))
    throw refuse('图片证据没有说明卖点类型，请重新规划本图');
  if (!claim_source?.length || !claim_source.every(isConfirmed))
    throw refuse('V1图片证据合同claim_source必须绑定已确认事实');
  if (!evidence_mode || !EVIDENCE_MODES.includes(evidence_mode))
    throw refuse('图片证据没有说明展示方式，请重新规划本图');
  if (!evidence_binding?.length || !evidence_binding.every(isRecord))
    throw refuse('V1图片证据合同evidence_binding不能为空');
  if ([visual_goal, text_goal].some(goal => !isFilled(goal) || isUnknown(goal)))
    throw refuse('图片证据缺少画面目标或文字目标，请重新规划本图');
  return {
    evidence_contract_version: version,
    claim_class,
    claim_source,
    evidence_mode,
    evidence_binding,
    visual_goal,
    text_goal,
  };
}

function isConfirmed(source: ClaimSource): boolean {
  const { source_kind, fact_id, field, value } = source ?? {};
  return (
    source_kind === 'confirmed_product_fact' &&
    isFilled(fact_id) &&
    factText(field) !== '' &&
    (value ?? null) !== null
  );
}

function isUnknown(value: unknown): boolean {
  if (typeof value !== 'string') return (value ?? null) === null;
  return /^\s*(unknown|undefined|null)\s*$/i.test(value);
}
