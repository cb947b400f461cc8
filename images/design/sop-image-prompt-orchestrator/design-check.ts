import type { ImageDesign, VisualDna } from '../../../contract/images/designs.ts';
import { refuse } from '../../../platform/refusal.ts';

/** What a design for a counted suite must have. */
const DESIGN = [
  'design_qa_version',
  'role',
  'role_label',
  'image_type',
  'main_decision_task',
  'persuasion_stage',
  'visual_goal',
  'text_goal',
  'visual_evidence',
  'suite_copy_voice',
] as const satisfies (keyof ImageDesign)[];

const PARTS = ['product', 'text', 'evidence'] as const;

const TEXTS = ['hard_fact_text', 'marketing_copy', 'allowed_text_exact'] as const;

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

/** What an image must have that claims something. */
const CLAIM = ['claim_class', 'evidence_mode'] as const;

/** A design for a counted suite is complete, or its image isn't worth its price. */
export function checkDesign(design: ImageDesign): void {
  const { pte, visual_dna, adjacent_difference, evidence_contract_version: claims } = design;
  const missing = [
    ...DESIGN.filter(field => isUnknown(design[field])),
    ...PARTS.filter(part => isUnknown(pte?.[part])).map(part => `pte.${part}`),
    ...(claims ? CLAIM.filter(field => !design[field]) : []),
  ].join('、');
  const texts = TEXTS.filter(field => isUnknown(design[field])).join('、');
  const suite = SUITE.filter(field => isUnknown(visual_dna[field])).join('、');
  const faults: [isFound: unknown, reason: string][] = [
    [missing, `图片设计不完整，缺少：${missing}`],
    [texts, `V3图片设计文案字段无效：${texts}`],
    [suite, `V3图片设计Visual DNA缺少字段：${suite}`],
    [!adjacent_difference?.required_changes, 'V3图片设计缺少相邻槽位差异要求'],
    [claims && !design.claim_source?.length, 'V1图片证据合同claim_source必须绑定已确认事实'],
    [claims && !design.evidence_binding?.length, 'V1图片证据合同evidence_binding不能为空'],
  ];
  const fault = faults.find(([isFound]) => isFound);
  if (fault) throw refuse(`${fault[1]}。请重新规划图片`);
}

function isUnknown(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(isUnknown);
  if (typeof value !== 'string') return (value ?? null) === null;
  return /^\s*(unknown|undefined|null)\s*$/i.test(value);
}
