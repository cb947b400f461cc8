import type { ProductFact } from './preparation.ts';
import type { SourceImage, StyleDomain } from './source-images.ts';

/** The images of a listing before anybody draws them. Each has its own task, its exact texts and its photos. */

/** What an image is for. */
export type ImageRole =
  | 'hero'
  | 'marketing_hero'
  | 'benefit'
  | 'detail'
  | 'material'
  | 'dimensions'
  | 'specification'
  | 'usage'
  | 'steps'
  | 'package'
  | 'structure'
  | 'compatibility'
  | 'comparison'
  | 'notice'
  | 'sku';

export const IMAGE_KINDS = ['main', 'detail', 'sku'] as const;
export type ImageKind = (typeof IMAGE_KINDS)[number];
export const KIND_NAMES: Readonly<Record<ImageKind, string>> = {
  main: '主图',
  detail: '详情图',
  sku: 'SKU图',
};

export const DETAIL_TYPES = ['D1', 'D2', 'D3', 'D4', 'D5', 'D6', 'D7', 'D8'] as const;
/** The kinds of detail images that are drawn from a template. */
export type DetailType = (typeof DETAIL_TYPES)[number];

/** What a marketing image that is drawn from a template shows. */
export type ThemeKind = 'scene' | 'product_detail' | 'selling_point' | 'function_value';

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

/** A fact as images read it. Local clients may have stored a number or a list as its value. */
export interface ImageFact
  extends Pick<ProductFact, 'id' | 'field' | 'status' | 'sku_ids' | 'requires' | 'type' | 'structured'> {
  value: unknown;
}

/** What a fact says beside its text. */
export interface FactStructure {
  /** The photo that shows the fact. */
  asset_id?: string;
  /** The part of the photo, as shares of its width and height: left, top, width and height. */
  region?: [number, number, number, number] | null;
  /** Where a size is measured on the product. */
  dimension_mapping?: unknown[];
  /** What acts on what, and how. */
  function_tuple?: unknown;
  requires_depicted_quantity?: boolean;
  [key: string]: unknown;
}

/** A text that the seller has adopted for the product. Facts support it. */
export interface SellingPoint {
  id?: string;
  binding_id?: string;
  text: string;
  fact_ids: string[];
  source?: string;
}

/** Who may buy the product. It is a guess, so it never becomes a text on an image. */
export interface Audience {
  id?: string;
  binding_id?: string;
  description: string;
  status: string;
  fact_ids?: string[];
}

/** The photos that show a style for one kind of image. */
export interface DomainReferences {
  asset_ids: string[];
  /** The photo whose style counts most. */
  primary_asset_id: string | null;
}
export type StyleReferences = Record<StyleDomain, DomainReferences>;

/** A photo with what an image plan uses it for. */
export interface PlanningSource extends SourceImage {
  /** The photo that every image of the product follows. */
  planning_primary?: boolean;
  planning_sku_ids?: string[];
}

/** An image that is planned. */
export interface ImageSlot {
  id: string;
  kind: ImageKind;
  image_type?: 'standard_hero' | 'marketing_hero' | 'typed_detail' | 'detail' | 'sku';
  detail_type?: DetailType;
  purpose?: string;
  /** From 1, in its kind. */
  order: number;
  width: number;
  height: number;
  sku_ids: string[];
  /** The texts on the image. */
  copy: string;
  /** How the image is composed, or which template draws it. */
  scene: string;
  fact_ids: string[];
  /** All photos that the image is made from. */
  reference_ids: string[];
  /** Those among them that only show a style. */
  style_ref_ids?: string[];
  selling_point_binding_id?: string;
  recipe?: SlotRecipe;
  /** Something is missing. A text says what. */
  needs_input?: boolean | string;
  /** Why the image can't be made yet. */
  needs_processing?: string;

  /** The next ones are only in an image that was designed. */
  image_system_version?: 2;
  role?: ImageRole;
  role_label?: string;
  /** The same value as `role_label`. */
  label?: string;
  main_decision_task?: string;
  persuasion_stage?: string;
  visual_dna_id?: string;
  prompt_digest?: string | null;
  production?: { method: string; source_asset_id?: string };

  /** The product's main photo when a template's image was planned. A designed image has it in its recipe. */
  planning_primary_asset_id?: string;
  /** The detail plan has the image under this id. */
  detail_plan_item_id?: string;
  /** The image follows the product's description. */
  description_ref?: boolean;
  audience_ids?: string[];
  /** What else the image is planned from, in words. */
  planning_note?: string;

  /** The next ones belong to a plan that the seller works on. */
  material_binding_version?: 1;
  source_refs?: ContentReference[];
  copy_entries?: CopyEntry[];
  prompt_bundle?: CompactPrompt | null;
  /** The seller's wish for theme and composition. */
  manual_theme?: string;
  /** The product has changed since the image was planned. */
  needs_refresh?: boolean;
  /** The next ones keep the image from being planned again by itself. */
  manual?: boolean;
  frozen?: boolean;
  history?: boolean;
  accepted?: boolean;
  state?: string;

  /** The next ones are only in a plan that was handed over to the product. */
  dependency_refs?: Record<string, unknown>;
  dependency_digest?: string;
  [key: string]: unknown;
}

/** What an image is made from. It is frozen, so that a result can be compared with it. */
export interface SlotRecipe {
  version?: number;
  /** Changes with everything that the image shows. */
  instance_key?: string;
  primary_asset_id?: string | null;
  style_ref_ids?: string[];

  /** The next ones are only in an image that was designed. */
  image_system_version?: 2;
  role?: ImageRole;
  planning_primary_asset_id?: string;
  design?: ImageDesign;
  decision?: FrameworkDecision;
  design_digest?: string;
  requires_depicted_quantity?: boolean;

  /** The next ones are only in an image that a template draws. */
  template_id?: 'M2';
  theme_kind?: ThemeKind;
  content_version?: 2;
  canvas_version?: 2;
  detail_type?: DetailType;
  fact_ids?: string[];
  evidence?: Evidence[];
  selling_point_binding_id?: string;
  text?: { title: string; body: string };
  detail_asset_id?: string;
  detail_asset_sha256?: string;
  detail_region?: FactStructure['region'];
  detail_fact_id?: string;
  detail_purpose?: 'product_detail_closeup';
  structured?: FactStructure | { rows: DetailRow[] };
  selected_points?: Pick<SellingPoint, 'text' | 'fact_ids'>[];
  visual?: { mode: 'local' | 'ai_background'; fact_ids: string[]; no_product: true; no_text: true };
  /** Of a standard image. */
  background?: string;
  type?: string;
  style_domain?: StyleDomain;
  [key: string]: unknown;
}

/** A text on an image with the fact behind it. */
export interface Evidence {
  fact_id: string;
  text: string;
  /** The selling point that the text comes from. */
  binding_id?: string;
}

/** A SKU in an image that compares all of them. */
export interface DetailRow {
  sku_id: string;
  specification: string;
  quantity: number;
  unit: string;
}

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

/** How many images a listing gets. Everything that is made for it is counted against this. */
export interface CountContract {
  version: 1;
  source: CountSource;
  final_delivery: ImageCounts;
  sku_policy: string;
  /** Images that never count. */
  exclusions: string[];
  production: { local_final: number; scene_card_child: number };
}

export interface ImageCounts extends Record<ImageKind, number> {
  total: number;
}

/** What a contract was made for. */
export interface CountSource {
  kind: string;
  id: string | null;
  revision: number | null;
  /** The number of SKU images follows the product's SKUs. */
  current_sku?: true;
  digest: string | null;
}

/** How many images of each group can be made, and why others can't. */
export interface ImageSupport {
  standard: SupportedCount;
  marketing: SupportedCount;
  detail: SupportedCount;
  sku: SupportedCount;
  missing_reasons: MissingReason[];
}

export interface SupportedCount {
  target: number;
  supported_count: number;
}

export interface MissingReason {
  kind?: ImageKind;
  type?: string;
  code?: string;
  slot_id?: string;
  sku_id?: string;
  reason?: string;
  /** How many images. */
  missing?: number;
}

/** The detail images of a plan, and what was decided about those that it hasn't. */
export interface DetailPlan {
  version: number;
  content_version?: 2;
  image_system_version?: 2;
  /** The levels of the product's category. */
  category?: string[] | null;
  requested_types?: DetailType[];
  items: ImageSlot[];
  decisions: object[];
}

/** The images of a product that were designed together. */
export interface DirectorBundle {
  image_system_version: 2;
  image_content_version: 3;
  design_qa_version?: 2;
  count_contract?: CountContract;
  visual_dna: VisualDna;
  style_references: StyleReferences;
  images: ImageSlot[];
  director: DirectorRecord;
  detail_plan: DetailPlan;
  image_support: ImageSupport;
}

/** What a suite was designed for. */
export interface DirectorRecord {
  version: 2;
  shopper_job: string;
  purchase_questions: string[];
  return_risks: string[];
  available_evidence: string[];
  decision_sequence: { slot_id: string; role: ImageRole; job: string }[];
  description_context: string;
  platform: string;
  decisions: { role: ImageRole; reason: string }[];
}

/** The images of a product that templates draw. */
export interface ContentBundle {
  image_content_version: 2;
  style_references: StyleReferences;
  images: ImageSlot[];
  detail_plan: DetailPlan;
  image_support: ImageSupport;
}

/** Pins what an image was planned from: it is outdated as soon as the value behind it has another digest. */
export interface ContentReference {
  kind: ReferenceKind;
  id: string;
  revision: number;
  digest: string;
  /** The value, for people. */
  excerpt?: string;
  reason?: string;
  binding_id?: string;
  role?: string;
  field?: string;
  fact_ids?: string[];
}

export type ReferenceKind = 'asset' | 'fact' | 'sku' | 'selling_point' | 'audience' | 'description';

export interface CopyEntry {
  binding_id: string;
  text?: string;
  fact_ids?: string[];
  source_refs?: ContentReference[];
  [key: string]: unknown;
}

/** What an image model is told, and what that was made from. */
export interface PromptBundle {
  prompt: string;
  prompt_digest: string;
  /** The prompt of the first attempt. Later ones keep it and add what has to be better. */
  base_prompt: string;
  base_prompt_digest: string;
  orchestrator_version: string;
  strategy: string;
  hard_constraints: Record<string, unknown>;
  dependency_refs: PromptReference[];
  reference_bindings: ReferenceBindings;
  /** The only texts that may appear in the image. */
  visible_text: string[];
  /** What a second attempt has to do better; empty in the first. */
  retry_correction: string;
  provider_budget: {
    final_chars: number;
    /** Texts that had no room, and those that would have misled buyers. */
    omitted_copy_refs?: object[];
    filtered_copy_refs?: object[];
  };

  /** The next ones are only for an image that was designed: the design that the prompt tells. */
  planned?: ImageDesign;
  /** What has to change in it for a second attempt. */
  repair_contract?: Record<string, unknown>;
}

/** Something that a prompt was made from. */
export interface PromptReference {
  kind: string;
  id: string;
  digest?: string;
  revision?: number;
  role?: string;
  input_index?: number;
  part?: number;
}

/** The photos that a prompt names, in the order in which the image model gets them. */
export interface ReferenceBindings {
  domain: string;
  anchor_asset_ids: string[];
  style_asset_ids: string[];
  primary_style_asset_id: string | null;
  inputs: { id: string; input_index: number; role?: string }[];
}

/** A prompt without its text. A plan with many images stays small, and still notices when its prompts change. */
export interface CompactPrompt {
  prompt_digest: string | null;
  /** In characters. */
  prompt_chars: number;
  orchestrator_version: string;
  strategy: string | null;
  dependency_refs: PromptReference[];
  [key: string]: unknown;
}
