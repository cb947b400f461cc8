import type { ProductFact } from '../products/preparation.ts';
import type { FrameworkDecision, ImageDesign, VisualDna } from './designs.ts';
import type { T1Card, T1Recipe } from './marketing-image.ts';
import type { CompactPrompt } from './model-prompts.ts';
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
/** The headline of each kind of detail image. */
export const DETAIL_TITLES: Readonly<Record<DetailType, string>> = {
  D1: '产品总览',
  D2: '核心卖点',
  D3: '使用场景',
  D4: '细节特写',
  D5: '规格一览',
  D6: '使用步骤',
  D7: '材质与结构',
  D8: '包装售后',
};

/** What a marketing image that is drawn from a template shows. */
export type ThemeKind = 'scene' | 'product_detail' | 'selling_point' | 'function_value';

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

/** The photo that gives images of one kind their colours. */
export function stylePhotoId(references?: DomainReferences): string | undefined {
  return references?.primary_asset_id ?? references?.asset_ids[0];
}

/** A photo with what an image plan uses it for. */
export interface PlanningSource extends SourceImage {
  planning_sku_ids?: string[];
}

/** What an image has from the suite that it was designed for. */
export interface SuiteMarks {
  image_system_version: 2;
  visual_dna_id: string;
  prompt_digest: string | null;
  production: { method: string; source_asset_id?: string };
}

/** What an image has from its design. */
export interface DesignMarks {
  role: ImageRole;
  role_label: string;
  /** The same value as `role_label`. */
  label: string;
}

/** An image that is planned. */
export interface ImageSlot extends Partial<SuiteMarks>, Partial<DesignMarks> {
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

  /** The next two are only in an image that was designed for a promised number of images. */
  main_decision_task?: string;
  persuasion_stage?: string;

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
  /** Models say this of each image that they propose. No other value is taken. */
  status?: 'planned';

  /** The next ones are only in a plan that was handed over to the product. */
  dependency_refs?: Record<string, unknown>;
  dependency_digest?: string;
}

/** Whether an image can't be made yet, because the seller has to do something. */
export function isWaiting({
  needs_input,
  needs_processing,
}: Pick<ImageSlot, 'needs_input' | 'needs_processing'>): boolean {
  return Boolean(needs_input || needs_processing);
}

/** A picture while a model makes it: an image of the listing, or a part of one. */
export interface ImageInProduction extends ImageSlot {
  /** The picture is the scene of a card on a marketing image. */
  scene_card?: { parent_slot_id: string; recipe: T1Card };
  /** The picture is the background of a detail image. */
  detail_background?: { parent_slot_id: string; visual: SlotRecipe['visual'] };
  /** The image gets these scenes, or this background. */
  scene_cards?: object[];
  detail_visual?: object;
  /** What was wrong with the last attempt. */
  retry_issues?: (string | { reason?: string; message?: string })[];
  /** What the next one may change, and what it has to. */
  change_contract?: {
    allowed_changes?: string[];
    forbidden_changes?: string[];
    required_design_changes?: string[];
  };
}

/** What an image is made from. It is frozen, so that a result can be compared with it. */
export interface SlotRecipe extends Partial<Pick<T1Recipe, 'title' | 'subtitle' | 'footer' | 'cards'>> {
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

  /** The next ones are only in an image that a template draws. A "T1" has the fields of `T1Recipe` alone. */
  template_id?: 'M2' | 'T1';
  theme_kind?: ThemeKind;
  content_version?: 2;
  canvas_version?: 2;
  detail_type?: DetailType;
  fact_ids?: string[];
  evidence?: Evidence[];
  selling_point_binding_id?: string;
  /** The same as that of the image itself. */
  description_ref?: boolean;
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

/** Whether a kind of detail image can be made. */
export interface DetailDecision {
  type: DetailType;
  status: 'available' | 'needs_review' | 'not_requested';
  fact_ids: string[];
  reason?: string;
  /** What the seller can do. */
  message?: string;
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
}

/** The numbers of images as the seller reads them, such as "2、5、24至55". */
export function imageNumbers(numbers: readonly number[]): string {
  const runs: [first: number, last: number][] = [];
  for (const number of numbers.toSorted((a, b) => a - b)) {
    const run = runs.at(-1);
    if (run?.[1] === number - 1) run[1] = number;
    else runs.push([number, number]);
  }
  return runs
    .map(([first, last]) => {
      if (first === last) return first;
      return last - first > 1 ? `${first}至${last}` : `${first}、${last}`;
    })
    .join('、');
}
