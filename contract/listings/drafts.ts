import type { FromTemplate } from '../products/template.ts';
import { USUAL_STOCK } from '../skus/new-sku.ts';
import type { Calculation, FromTable } from '../skus/skus-from-tables.ts';
import type { SkuTextRules } from '../skus/sop-sku-limits.ts';
import type { TaskPhase } from '../task-phases.ts';

/** A listing draft: the form with a product's data, and its images. Chinese keys are columns of the Feishu tables. */
export interface Draft {
  id: string;
  /** The draft's name for the seller. Its materials folder has the same name. */
  code: string;
  /** Counts the accepted changes, from 1. */
  revision: number;
  state: DraftState;
  /** The same value as `state`. */
  phase: DraftState;
  form: DraftForm;
  assets: DraftAsset[];
  last_check?: DraftCheck | null;
  /** The product record, after the draft was committed. */
  steps?: { product?: { id: string } };
  task_record?: { 任务编号: string; status: string } | null;
  /** Only from `builder.get`, and only where the sidecar knows it. */
  publication?: Publication;
  source_goods_id?: string;
  source_category?: SourceCategory | null;
  source_attributes?: DraftAttribute[];
  dimension_notices?: string[];
  copy_notices?: string[];
  copy_title_pending?: boolean;
  folder_batches?: { folder: string; category: AssetCategory; count: number }[];
}

/** A draft in the list of all drafts. */
export interface DraftSummary {
  id: string;
  title: string;
  state: DraftState;
  /** Only where the sidecar tells them. Listings of one name are told apart by these. */
  code?: string;
  publish_date?: string;
  publication?: Publication;
}

/** How far the stores are with a listing that has publish tasks. */
export interface Publication {
  /** The same as on the page of publish tasks. */
  phase: TaskPhase;
  /** The codes of the stores that have the product. */
  published_in: string[];
  /** The codes of those that may have it: they are at work, or nobody knows how it ended. Only where the sidecar tells them. */
  unclear_in?: string[];
  /** When the last of them has taken it; empty before. */
  published_at: string;
  /** The codes of the stores where it has failed, with the reasons, as far as the sidecar tells them. */
  failed_in?: { store: string; reason: string }[];
}

/** A draft to which the seller has just added images. */
export interface DraftWithImages extends Draft {
  /** What of their files isn't in the draft, and what they can do about it. It isn't kept with the draft. */
  left_out?: string[];
}

/** Images to add to a draft. With `replace_id` one replaces another image, with `sku_id` one becomes the image of that SKU. */
export interface AddedImages {
  id: string;
  revision: number;
  /** Image files, or folders with images. */
  paths: string[];
  category?: AssetCategory;
  replace_id?: string;
  sku_id?: string;
  /** Images that can't be used are left out, and the seller reads why. Otherwise, one of them refuses all. */
  usable_only?: boolean;
}

/** The same before the seller has chosen the files. */
export interface PickedImages extends Omit<AddedImages, 'paths' | 'usable_only'> {
  /** The seller chooses a whole folder. */
  folder?: boolean;
}

/** Replaces the images of a draft with those of a product folder. */
export interface ImportedFolder extends Pick<AddedImages, 'id' | 'usable_only'> {
  folder: string;
}

/** Only an editing draft may be changed. A commit that stopped half-way leaves it syncing. */
export type DraftState = 'editing' | 'syncing' | 'created' | 'ready';

/** Unknown keys are kept as they were sent. */
export interface DraftForm {
  title?: string;
  description?: string;
  brand?: string;
  /** The first target store. */
  store_id?: string;
  store_ids?: string[];
  /** YYYY-MM-DD */
  publish_date?: string;
  category1?: string;
  category2?: string;
  category3?: string;
  /** The names of the two values that every SKU has, such as colour and size. */
  spec1?: string;
  spec2?: string;
  attributes?: DraftAttribute[];
  qualifications?: { name: string; image: string }[];
  skus?: DraftSku[];
  /** Prices and stocks that are different in some stores. The keys are the store's id, then the SKU's id. */
  store_overrides?: Record<string, Record<string, { price?: number; stock?: number }>>;
  /** How long the marketplace lets the texts of the SKUs be. */
  sku_text_rules?: SkuTextRules | null;
}

/** A SKU keeps what its source has said. One that was typed has none of these fields. */
export interface DraftSku extends Partial<FromTable>, Partial<Calculation>, Partial<FromTemplate> {
  id: string;
  code: string;
  value1: string;
  value2: string;
  /** In yuan; null in a new row. */
  price: number | null;
  stock: number;
  /** The id of an asset, or empty. */
  image: string;
  /** The asset that it has got by itself, mostly because of its name. When the seller chooses another or none, it doesn't get that one again. */
  named_image?: string;
  /** What the seller has confirmed about the SKU itself: its size or kind, and how many pieces are sold together. */
  source_specification?: string;
  source_quantity?: number | null;
  source_unit?: string;
  /** The seller has added the SKU by hand. */
  draft_added?: boolean;
  /** How a local program names the SKU when it says what photos show. */
  ref_key?: string;
}

export interface DraftAttribute {
  name: string;
  value: string;
}

export type AssetCategory = 'main' | 'detail' | 'sku' | 'qualification' | 'unused';

export interface DraftAsset {
  id: string;
  /** The original name of the file. */
  name: string;
  category: AssetCategory;
  /** The file's name in the draft's own folder. */
  file: string;
  sha256: string;
}

export interface SourceCategory {
  names: string[];
  matched_names: string[];
  status: 'platform' | 'local' | 'unmatched';
  recommendations: { names: string[]; path: string; reason: string }[];
}

/** What the formal check of a draft found. */
export interface DraftCheck {
  /** There are no errors, and no warnings that the seller has to approve. */
  ok: boolean;
  requires_confirmation: boolean;
  errors: string[];
  warnings: string[];
  store_count: number;
  sku_count: number;
  image_count: number;
  checked_at: string;
  store_reviews: StoreReview[];
}

export interface DraftCheckRequest {
  id: string;
  /** Approve the warnings about codes that are used twice, and about low prices. */
  approve_duplicates?: boolean;
  approve_low_prices?: boolean;
}

export interface StoreReview {
  store_name: string;
  blocking_items: ReviewItem[];
  warnings: ReviewItem[];
}

export interface ReviewItem {
  field_label: string;
  affected_field: string;
  reason: string;
  suggestion: string;
}

/** Proposed titles for a draft. */
export interface TitleSuggestions {
  /** The id of the draft. */
  id: string;
  titles: string[];
  recommended: string;
  notice: string;
}

/** Asks a model for titles. They are made from the product's name. */
export interface TitleOrder {
  id: string;
  revision: number;
  source_title: string;
  context?: unknown;
}

/** Whether a store takes a title as it is. */
export interface TitleVerdict {
  valid: boolean;
  title: string;
  reasons: string[];
}

/** The changes that fixed rules propose for a draft. Nothing changes until the seller applies the patch. */
export interface TidyPreview {
  /** The id of the draft. */
  id: string;
  changes: string[];
  /** What the seller has to check. */
  to_check: string[];
  conflicts: { name: string; alternatives: string[] }[];
  attribute_candidates: { name: string; values: string[]; sources: string[] }[];
  /** The fields of the form to replace. */
  patch: Partial<DraftForm>;
}

/** Proposed images for SKUs, found by comparing names. */
export interface SkuImageMatch {
  /** The id of the draft. */
  id?: string;
  /** The draft's revision for which the images were found. */
  revision: number;
  rows: {
    sku_id: string;
    label: string;
    reason: string;
    /** Ids of assets; empty for none. */
    current: string;
    suggested: string;
    candidates: Pick<DraftAsset, 'id' | 'name'>[];
  }[];
}

/** The draft that the seller approved. The commit is refused when the draft has changed since. */
export interface ApprovedDraft {
  id: string;
  revision: number;
  approved_form: DraftForm;
  approved_assets: DraftAsset[];
}

/** The folders inside a materials folder, one for each kind of image. */
export const MATERIAL_FOLDERS = {
  主图: 'main',
  详情图: 'detail',
  SKU: 'sku',
  资质: 'qualification',
} as const satisfies Record<string, AssetCategory>;
export type MaterialFolder = keyof typeof MATERIAL_FOLDERS;

/** The folder for images, below the project root. Each draft has a folder in it, named after its id. */
export const DRAFT_IMAGES = 'runtime/task-builder';

/** The rest of a form. With new images, a form may lose the images that were chosen in it. */
export function withoutImages(form: DraftForm): DraftForm {
  return JSON.parse(JSON.stringify(form, (key, value) => (key === 'image' ? undefined : value)));
}

/** The three levels of a product's category. A missing level is an empty text. */
export function categoryNames({ category1, category2, category3 }: DraftForm): string[] {
  return [category1, category2, category3].map(name => name ?? '');
}

/** The price and the stock for one store. It may have values of its own. */
export function storeOffer(
  sku: Pick<DraftSku, 'id' | 'price' | 'stock'>,
  { store_overrides }: DraftForm,
  store: string,
): { price: number | null; stock: number } {
  const own = store_overrides?.[store]?.[sku.id];
  return { price: own?.price ?? sku.price, stock: own?.stock ?? sku.stock ?? USUAL_STOCK };
}

/** What a store has to take of a listing: its category and the names of the SKUs' texts. */
export function storeOptions(form: DraftForm): string[] {
  const { store_id, category1, category2, category3, spec1, spec2 } = form;
  return [store_id, category1, category2, category3, spec1, spec2].map(value => value ?? '');
}

/**
 * The form as a new product begins with it. The stores of a listing with a product record have the product or will get it,
 * so the seller chooses stores anew.
 */
export function formForCopy({ state, form }: Pick<Draft, 'state' | 'form'>): DraftForm {
  return state === 'editing' ? form : { ...form, store_id: '', store_ids: [], store_overrides: {} };
}

/** The ids of the stores in which the draft will be listed. */
export function targetStores({ store_ids, store_id }: DraftForm): string[] {
  if (store_ids && store_ids.length > 0) return store_ids;
  return store_id ? [store_id] : [];
}
