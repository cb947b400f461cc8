import type { FactStructure, ImageRole } from './planned-image.ts';

/** How an image is designed: its composition, what it claims, and what proves it. */

/** How far a claim goes. A hard one must be supported by facts. */
export const CLAIM_CLASSES = [
  'hard_performance_claim',
  'supported_benefit',
  'creative_marketing_copy',
] as const;
export type ClaimClass = (typeof CLAIM_CLASSES)[number];

/** How an image proves what it says. */
export const EVIDENCE_MODES = [
  'product_detail',
  'material_macro',
  'use_relationship',
  'step_sequence',
  'dimension/spec',
  'package/content',
  'comparison/state',
  'performance_demonstration',
] as const;
export type EvidenceMode = (typeof EVIDENCE_MODES)[number];

export interface FrameworkDecision {
  decision_mode: 'delegated';
  selected: string;
  candidates: { id: string; score: number; selected: boolean; reason: string }[];
}

/** A composition that suits some roles. */
export interface Framework {
  id: string;
  roles: ImageRole[];
  instruction: string;
  camera: string;
  axis: string;
}

/** Everything that was decided about an image. Nobody changes it: another design takes its place. */
export interface ImageDesign {
  /** The next two are only in a suite that was promised to have a number of images. */
  version?: 3;
  design_qa_version?: 2;
  role: ImageRole;
  role_label: string;
  /** The same as the image's own. */
  image_type: 'standard_hero' | 'marketing_hero' | 'detail' | 'sku';
  suite_copy_voice: string;
  framework: Pick<Framework, 'id' | 'instruction'>;
  evidence_contract_version?: 1;
  claim_class?: ClaimClass;
  claim_source?: ClaimSource[];
  evidence_mode?: EvidenceMode;
  /** What the image helps a buyer to decide. */
  main_decision_task?: string;
  persuasion_stage?: string;
  /** What product, text and evidence each do in the image. */
  pte?: { product: string; text: string; evidence: string };
  visual_goal?: string;
  text_goal?: string;
  visual_evidence?: Record<string, unknown>[];
  hard_fact_text?: string[];
  marketing_copy?: string[];
  adjacent_difference?: { previous_slot_id: string | null; required_changes: string[] };
  visual_dna_id?: string;
  visual_dna_digest?: string;
  product_region: { focus: string; relative_area: number };
  text_region: { position: string; maximum_area: number };
  evidence_region: { position: string; fact_ids: string[] };
  alignment_axis: string;
  reading_path: string;
  camera: string;
  text_roles: { role: string; text: string }[];
  /** The only texts that may appear in the image. */
  allowed_text_exact: string[];
  disclosure: string[];
  exception: string[];
  evidence_binding: EvidenceBinding[];
  components: { type: string; instruction: string; fact_ids: string[] }[];
  font_hierarchy: string;
  color_ratio: { neutral: number; product: number; accent: number };
  negative_constraints: string[];
  dimensions: unknown[];
  function_tuple: unknown;
  visual_dna: VisualDna;
  aspect_ratio: { width: number; height: number };
  topology_fingerprint?: string;
  fingerprint?: string;
}

/** A confirmed fact that supports what an image says. */
export interface ClaimSource {
  fact_id: string;
  field: string;
  value: unknown;
  structured: FactStructure | null;
  source_kind: 'confirmed_product_fact';
  /** The text on the image, as far as the fact has it word for word. */
  selected_text?: string;
}

export interface EvidenceBinding extends ClaimSource {
  mode: EvidenceMode;
  relation: { action: string; contact_required?: boolean };
}

/** What all images of a suite have in common. */
export interface VisualDna {
  identity_refs: string[];
  anchor_asset_id: string;
  color: unknown;
  typography: unknown;
  light: unknown;
  signatures: unknown;
  props: unknown;
  camera_rhythm: unknown;
  suite_visual_direction: unknown;
  color_dna: unknown;
  background_art_direction: unknown;
  lighting_dna: unknown;
  camera_dna: unknown;
  product_rendering_dna: unknown;
  typography_dna: unknown;
  graphic_language: unknown;
  visual_signatures: unknown;
  copy_voice: unknown;
  scene_language: unknown;
  negative_style: unknown;
  id: string;
  digest: string;
  visual_dna_id: string;
  visual_dna_digest: string;
}

/** The design without the name of the image before it: when a SKU is removed, the next one still looks the same. */
export function shownDesign(design: ImageDesign | undefined): object | undefined {
  const { previous_slot_id: _, ...difference } = design?.adjacent_difference ?? {};
  return design && { ...design, adjacent_difference: difference };
}
