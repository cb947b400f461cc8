import type { ProductionRequest } from '../products/orders.ts';
import type { ProductPlan } from '../products/plan.ts';
import type { PreparationRecord } from '../products/preparation.ts';
import type { VisualDna } from './designs.ts';
import type {
  CountContract,
  DetailPlan,
  DirectorRecord,
  ImageSlot,
  ImageSupport,
  StyleReferences,
} from './planned-image.ts';
import type { SourceImage, SourceImageRole, StyleDomain } from './source-images.ts';

/** The images of a product while the seller works on them. */

/** A plan for the images of a product, with all that it was made from. No other field is allowed. */
export interface ImageDraft {
  version: 1;
  /** Counts the changes, from 1. */
  revision: number;
  base_revisions: BaseRevisions;
  source_bindings: SourceBinding[];
  description: { version: number; digest: string; excerpt: string; id: string | null };
  facts: { id: string; field: string; digest: string }[];
  sku_display: SkuDisplay;
  /** Only carried over from earlier plans. */
  domains: StyleReferences;
  material_selection: MaterialSelection;
  style_references: StyleReferences;
  /** The kind of image that a style reference was chosen for, by its asset. */
  style_domains: Record<string, StyleDomain>;
  style_primary_edits: StylePrimaryEdits;
  /** Whether style references are used. */
  reference_mode: 'reference' | 'none';
  images: ImageSlot[];
  /** The images that the seller has removed. They can come back. */
  deleted_images: ImageSlot[];
  detail_plan?: DetailPlan;
  image_support?: ImageSupport;
  /** Only when the images were designed. */
  image_system_version?: 2;
  image_content_version?: 2 | 3;
  count_contract?: CountContract;
  design_qa_version?: 2;
  visual_dna?: VisualDna;
  director?: DirectorRecord;
  /** Of the module that has written the prompts. */
  prompt_orchestrator_version?: string;
  /** What the images are planned from, in words. */
  content_sources: Record<'selling_points' | 'scenes' | 'description' | 'facts' | 'sku', string>;
  preserved: ProductionHistory;
  /** Of the whole draft without this field. */
  digest: string;

  /** The images that wait until they are planned again. */
  stale_slot_ids?: string[];
  /** Those that couldn't be planned again by themselves. */
  refresh_failures?: RefreshFailure[];
  refresh_summary?: { affected_slot_ids: string[]; failed: RefreshFailure[] };

  /** Set when the draft has become the product's plan. Then it can't be changed any more. */
  state?: 'promoted' | 'history' | 'accepted' | 'frozen';
  version_id?: string;
  promoted_at?: string;

  /** The named plan that the draft belongs to. */
  image_plan_id?: string;
  plan_name?: string;
  plan_status?: PlanStatus;
  plan_readonly?: boolean;
  current_revision?: number;
}

/** What a client wants to change in a draft. It may send the whole draft. Only what the seller can edit counts. */
export interface DraftEdit
  extends Partial<
    Pick<ImageDraft, 'material_selection' | 'style_references' | 'style_primary_edits' | 'reference_mode'>
  > {
  images?: ImageEdit[];
  deleted_images?: ImageEdit[];
}

/** A text that is there counts as typed by the seller, also when the product has changed since. */
export type ImageEdit = Pick<ImageSlot, 'id'> &
  Partial<Pick<ImageSlot, 'copy' | 'reference_ids' | 'manual_theme'>>;

/** What a draft was last made or changed against. */
export interface BaseRevisions {
  preparation_revision: number;
  plan_revision: number;
  builder_revision: number;
}

/** A photo as a draft binds it. */
export interface SourceBinding extends SourceImage {
  binding_id: string;
  source_revision: number;
  source_digest: string;
}

/** The SKUs' texts as images show them. */
export interface SkuDisplay {
  digest: string;
  rows: SkuDisplayRow[];
}

export interface SkuDisplayRow {
  id: string;
  value1: string;
  value2: string;
  source_quantity?: unknown;
  source_unit?: unknown;
  source_specification?: unknown;
}

/** What the seller uses each photo for. All of them are assets. */
export interface MaterialSelection {
  /** The photo that all images follow. */
  primary_asset_id: string | null;
  auxiliary_asset_ids: string[];
  detail_asset_ids: string[];
  /** The photo of each SKU, by the SKU's id. */
  sku_bindings: Record<string, string>;
  asset_roles: Record<string, AssetRole | null>;
}

export type AssetRole =
  | Extract<
      SourceImageRole,
      | 'product_primary'
      | 'product_front'
      | 'product_back'
      | 'product_side'
      | 'product_detail'
      | 'style_reference'
      | 'unused'
    >
  | (typeof STYLE_ROLES)[StyleDomain];

/** The role of a photo whose style only one kind of image follows. */
export const STYLE_ROLES = {
  hero: 'main_reference',
  detail: 'detail_reference',
  sku: 'sku_reference',
} as const satisfies Record<StyleDomain, string>;

/** The seller's last choice of the photo whose style counts most, for each kind of image. */
export type StylePrimaryEdits = Partial<Record<StyleDomain, StylePrimaryEdit>>;

export interface StylePrimaryEdit {
  action: 'set' | 'clear';
  asset_id?: string;
  touched: true;
}

/** The place in an image plan that a photo is uploaded for. */
export interface PhotoTarget {
  kind:
    | 'global_primary'
    | 'auxiliary'
    | 'detail'
    | 'sku_binding'
    | 'slot_reference'
    | 'style_assets'
    | 'style_primary'
    /** The place follows from the purpose. */
    | 'material_item';
  purpose?: 'primary' | 'front' | 'back' | 'side' | 'detail' | 'sku' | 'style';
  /** What the photo shows, when neither the place nor the purpose says it. */
  material_role?: AssetRole;
  sku_id?: string;
  slot_id?: string;
  /** The kind of image that follows the photo's style. */
  domain?: StyleDomain;
  /** The photo whose place the new one takes, and the same by an older name. */
  replace_asset_id?: string;
  asset_id?: string;
}

export interface RefreshFailure {
  slot_id: string;
  reason: string;
}

/** What had been planned, ordered and delivered when a draft was made. */
export interface ProductionHistory {
  proposed: PlanSummary | null;
  adopted: PlanSummary | null;
  source_image_refs: SourceImageSummary[];
  requests: Record<string, Partial<OrderSummary>>;
  receipts: Record<string, { id: string; request_id: string; fingerprint: string }>;
  /** Only of products that another version has stored. */
  lineage: Record<string, { id: string; digest: string; revision: number | null }>;
}

export type OrderSummary = Pick<
  ProductionRequest,
  'id' | 'module' | 'state' | 'input_digest' | 'accepted_digest' | 'request_id'
>;

export interface PlanSummary {
  /** A plan has none of the first three. Local programs may still ask for them. */
  id: null;
  revision: null;
  state: null;
  digest: string;
  image_draft_version_id: string | null;
  source_images: SourceImageSummary[];
}

export type SourceImageSummary = Pick<SourceImage, 'id' | 'asset_id' | 'sha256' | 'role' | 'sku_ids'>;

export type PlanStatus = 'active' | 'archived';

/** The part of a product's plan that comes from its image plan. */
export interface PlannedImages
  extends Partial<
    Pick<
      ImageDraft,
      | 'images'
      | 'count_contract'
      | 'design_qa_version'
      | 'detail_plan'
      | 'image_support'
      | 'visual_dna'
      | 'director'
      | 'image_content_version'
      | 'style_references'
    >
  > {
  image_system_version?: 1 | 2;
  /** The draft that the images come from, and its revision and photos then. */
  image_draft_version_id?: string;
  image_draft_revision?: number;
  image_draft_sources?: SourceBinding[];
}

/** A photo that images can be planned from, as a picture. */
export interface PlanMaterial extends Pick<SourceImage, 'asset_id' | 'name' | 'sha256' | 'dimensions'> {
  id: string;
  role?: string;
  sku_ids: string[];
  /** A small version. Empty when the photo is lost, has changed or can't be drawn. */
  data_url: string;
  /** The photo itself. The page can show it, too. */
  path: string;
}

/** The images on which the seller works, or else those of the plan under review or of the adopted one. */
export function plannedImages({
  preparation,
}: {
  preparation: Pick<PreparationRecord<unknown>, 'operation_plan'>;
}): Pick<ProductPlan, 'images' | 'image_system_version'> {
  const { image_draft, proposed, adopted } = preparation.operation_plan ?? {};
  return [image_draft, proposed, adopted].find(plan => plan?.images?.length) ?? {};
}
