import type { LineageRecord, LineageRequirement } from '../images/lineage.ts';
import type { PlannedImages } from '../images/plan-draft.ts';
import type { DetailType, ImageSlot, SellingPoint, SlotRecipe } from '../images/planned-image.ts';
import type { SourceImage } from '../images/source-images.ts';
import type { StoreStyleProfile, StyleQualityReport } from '../images/store-styles.ts';
import type { DraftForm } from '../listings/drafts.ts';
import type { Attachment } from './attachments.ts';
import type { CopySkill, CopySkills } from './listing-texts.ts';
import type { PreparationRecord } from './preparation.ts';

/** What is made for a product before its listing can be published. */
export const PRODUCTION_MODULES = ['images', 'title', 'skus'] as const;
export type ProductionModule = (typeof PRODUCTION_MODULES)[number];

/** Images, a title or SKUs that were ordered. An order is stale when the product has changed since. */
export interface ProductionRequest {
  id: string;
  /** The same value as `id`. */
  request_id: string;
  job_id: string;
  builder_id: string;
  module: ProductionModule;
  state: 'pending' | 'claimed' | 'completed' | 'stale';
  /** The product's revision that the input was taken from. */
  input_revision: number;
  /** Of everything that the module is made from. */
  input_digest: string;
  created_at: string;
  /** Absolute. The producer puts its files here. */
  output_directory: string;
  /** Who makes it; null until somebody has claimed it. */
  producer: string | null;
  claimed_at?: string;
  progress?: { status: ProgressStatus; evidence: string; at: string };
  input: ProductionInput;
  requirements: ProductionRequirements;
  /** An earlier order that this one replaces. What was paid for it may still fit. */
  previous_request_id?: string;
  /** The titles that a model has proposed. */
  candidates?: { titles: string[]; model: string };
  error?: string;
  /** The next four are set when a receipt was accepted. */
  receipt_id?: string;
  completed_at?: string;
  /** The input's digest with the result in the draft. */
  accepted_digest?: string;
  /** Of the result as the draft has it. */
  outcome?: string;
}

/** Whether it is still wanted, and nothing was delivered for it yet. */
export function isOpenOrder({ state }: Pick<ProductionRequest, 'state'>): boolean {
  return state === 'pending' || state === 'claimed';
}

/** Whether somebody makes or has made images for a product. From then on, its main images stay in their plan. */
export function hasBegunImages({ requests = {} }: Pick<PreparationRecord, 'requests'>): boolean {
  return Object.values(requests).some(
    ({ module, state }) => module === 'images' && (state === 'claimed' || state === 'completed'),
  );
}

/** What a product is told of finished images. With any other text, “manual_review” means that some have failed their check. */
export const IMAGES_FINISHED = '图片已做好，待验收';

export type ProgressStatus = 'working' | 'paused' | 'uncertain' | 'failed' | 'manual_review';

/** What a result has to be like, in words. */
export type ProductionRequirements = Record<'main' | 'detail' | 'sku' | 'title', string> & {
  /** Whoever makes it may publish nothing. */
  publication_authorized: false;
};

/** The product as it was when something was ordered for it. Most of it goes when nobody needs it any more. */
export interface ProductionInput extends Partial<OrderedProduct>, Partial<OrderedPlan> {
  /** The next ones are only in an order for images. */
  source_images?: Partial<SourceImage>[];
  /** Those of them that show the product itself, and those that only show a style. */
  product_anchor_images?: SourceImage[];
  style_reference_images?: SourceImage[];
  lineage_requirement?: LineageRequirement;
  /** The styles of the stores that templates draw the images for. */
  style_profiles?: StoreStyleProfile[];
}

export interface OrderedProduct
  extends Required<
    Pick<
      PreparationRecord,
      'name' | 'source' | 'direction' | 'facts' | 'options' | 'pricing' | 'qualification'
    >
  > {
  form: DraftForm;
  /** They are the source images when there is no list of those. */
  attachments: Attachment[];
}

/** The adopted plan that images are made for. */
export interface OrderedPlan
  extends Omit<
    PlannedImages,
    'images' | 'image_draft_version_id' | 'image_draft_revision' | 'image_draft_sources'
  > {
  image_plan: ImageSlot[] | undefined;
  selling_points?: SellingPoint[];
  publication_authorized: false;
  /** Of the rules that prompts are written by. */
  prompt_orchestrator_version: string;
  /** The texts that the seller has adopted, and the product's revision that had them. */
  copy_content_pool: {
    version: 1;
    source_revision: number;
    skills: { [Skill in CopySkill]?: Required<CopySkills>[Skill]['adopted'] };
  };
}

/** A delivery that was accepted. */
export interface AcceptedReceipt {
  /** Of the whole receipt. The same receipt may come again, another one with its id may not. */
  fingerprint: string;
  request_id: string;
  assets: DeliveredAsset[];
  evidence: string;
  at: string;
}

/** An image that was made for a product. */
export interface DeliveredAsset {
  kind: 'main' | 'detail' | 'sku' | 'qualification';
  /** From 1, in its kind. */
  order: number;
  /** Below the output directory of its request. */
  path: string;
  /** Below the listing's materials, as soon as it was accepted. */
  material_relative?: string;
  sha256: string;
  width: number;
  height: number;
  sku_ids?: string[];
  /** Somebody has looked at the image, and what they have found. */
  visual_checked: boolean;
  visual_evidence: string;
  /** Only of a certificate. */
  original_document?: string;
  source_evidence?: string;

  /** The next ones say how the image was made. They are compared with its plan. */
  lineage?: LineageRecord;
  /** The way it was made, such as "local_marketing_v2", and the photo that it shows. */
  source?: string;
  source_asset_id?: string;
  source_sha256?: string;
  image_type?: ImageSlot['image_type'];
  template_id?: SlotRecipe['template_id'];
  detail_type?: DetailType;
  fact_ids?: string[];
  recipe?: SlotRecipe;
  recipe_version?: number;
  recipe_digest?: string;
  /** How the picture was changed at last. A service's picture has it in words. */
  transform?: string | ImageTransform;
  /** The pictures on its cards, and the receipts of those that were made for it. */
  card_sources?: UsedPicture[];
  scene_card_receipts?: UsedPicture[];
  /** The generated background of a detail image. */
  background_sha256?: string | null;
  detail_visual_receipts?: BackgroundReceipt[];

  /** Whether the image looks as its stores want it. Only when they have a style. */
  style_review?: StyleQualityReport;
  /** The next ones are the reviews of images that templates draw. */
  local_quality_review?: ImageReview;
  local_quality_journal?: ReviewEntry;
  detail_quality_review?: ImageReview;
  detail_quality_journal?: ReviewEntry;
}

export interface ImageTransform {
  version?: number;
  width?: number;
  height?: number;
  /** 2 when the colours come from a photo that the seller has chosen. */
  style_palette_version?: number;
  style_palette?: Pick<SourceImage, 'asset_id' | 'sha256'>;
}

/** A picture that was put into an image. */
export interface UsedPicture {
  id?: string;
  card_id?: string;
  asset_id?: string;
  asset_sha?: string;
  output_sha256?: string;
  sha256?: string;
}

export interface BackgroundReceipt extends UsedPicture {
  attempt: { id: string };
  review: ImageReview;
  qa_journal: ReviewEntry[];
  fee_ledger: { attempt_id: string; generated_asset_sha: string }[];
}

/** Whether an image shows the product as it is. */
export interface ImageReview {
  passed: boolean;
  anchor_verified: boolean;
  asset_sha256: string;
  checks?: { observed_text?: string };
}

/** A review as it was paid for. */
export interface ReviewEntry {
  status: string;
  output_sha256: string;
  result: ImageReview;
}

/** Who claims an order whose images are made by this channel. */
export function channelProducer(channelId: string): string {
  return `image-connector-${channelId}`;
}

export function isChannelProducer(producer: string | null | undefined): boolean {
  return producer?.startsWith(channelProducer('')) === true;
}
