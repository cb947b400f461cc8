import type { ImageDesign, VisualDna } from '../../../contract/image-suite.ts';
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
  'hard_fact_text',
  'marketing_copy',
  'adjacent_difference',
  'suite_copy_voice',
] as const satisfies (keyof ImageDesign)[];

const PARTS = ['product', 'text', 'evidence'] as const;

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
const CLAIM = ['claim_class', 'claim_source', 'evidence_mode', 'evidence_binding'] as const;

/** A design for a counted suite is complete, or its image isn't worth its price. */
export function checkDesign(design: ImageDesign): void {
  const { pte, visual_dna, evidence_contract_version } = design;
  const missing = [
    ...DESIGN.filter(field => isUnknown(design[field])),
    ...PARTS.filter(part => isUnknown(pte?.[part])).map(part => `pte.${part}`),
    ...SUITE.filter(field => isUnknown(visual_dna[field])).map(field => `visual_dna.${field}`),
    ...(evidence_contract_version ? CLAIM.filter(field => !design[field]?.length) : []),
  ];
  if (missing.length > 0) throw refuse(`图片设计不完整，请重新规划本图。缺少：${missing.join('、')}`);
}

function isUnknown(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(isUnknown);
  if (typeof value !== 'string') return (value ?? null) === null;
  return /^\s*(unknown|undefined|null)\s*$/i.test(value);
}
