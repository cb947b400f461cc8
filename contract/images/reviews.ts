import type { DraftSku } from '../listings/drafts.ts';
import type { ProductFact } from '../products/preparation.ts';
import type { ImageDesign, VisualDna } from './designs.ts';
import type { T1Card } from './marketing-image.ts';
import type {
  CountContract,
  DetailType,
  ImageInProduction,
  ImageKind,
  ImageSlot,
  SlotRecipe,
} from './planned-image.ts';
import type { StoreStyleVisual } from './store-styles.ts';

/** A model looks at finished images before the seller does. The sidecar asks it. */

/** An image with all that it is compared with. */
export interface ReviewOrder<Context> {
  /** The listing draft, and its current revision. */
  id: string;
  revision: number;
  context: Context;
}

interface ReviewedProduct {
  name: string;
  facts: ProductFact[];
  skus: Partial<DraftSku>[];
  /** The photos among the images that show the product as it is. */
  product_anchor_images: { asset_id: string; role: string; sku_ids: string[] }[];
  /** The first one is to be checked. */
  images: ReviewedPicture[];
}

export interface ReviewedPicture {
  id?: string;
  role: string;
  /** A PNG. */
  data_url: string;
}

export interface SlotReviewContext extends ReviewedProduct {
  image_plan: Pick<
    ImageSlot,
    'role' | 'role_label' | 'image_type' | 'persuasion_stage' | 'main_decision_task' | 'visual_dna_id'
  > & {
    id: string;
    /** Only of designed images. */
    v2?: true;
    kind: ImageKind;
    /** The texts that the image must have. */
    copy: string;
    scene: string;
    allowed_text_exact: string[];
    design_qa_version: number | null;
    count_contract: CountContract | null;
    repair_contract: object | null;
    planned: ImageDesign | null;
    visual_dna: VisualDna | null;
    fingerprint: string | null;
    /** The mark that says that AI has made the image. It isn't one of its texts. */
    local_marking?: { text: string; source: string; purpose: string };
    /** What the answer has to look like. */
    observed_schema_version?: number;
    /** The next ones are only in an image that was drawn here. Its texts are exactly `copy`. */
    local_processing?: { method: string; text_policy: string };
    /** As it was planned. */
    source_plan_copy?: string;
    store_style?: StoreStyleVisual;
    detail_template?: {
      detail_type?: DetailType;
      /** What has to be compared. */
      quality_rules: string;
      recipe?: SlotRecipe;
      background_is_not_product: true;
    };
    /** The next ones are only in a part that a model has painted for such an image: a scene for a card, or a background. */
    scene_card?: Pick<T1Card, 'card_id' | 'label' | 'fact_source'> & { primary_quantity?: number };
    detail_background?: SlotRecipe['visual'];
    change_contract?: ImageInProduction['change_contract'];
    /** A marketing image with cards. */
    template?: { template_id: 'T1'; recipe_version: 1; cards?: T1Card[]; sales_statement: string };
  };
}

/** Without `passed` or `observed`, there is no verdict. */
export interface SlotReviewResult {
  passed?: boolean;
  anchor_verified?: boolean;
  model?: string;
  checks?: ObservedImage & {
    issues?: string[];
    observed_text?: string;
    text_matches?: boolean;
    observed?: ObservedImage;
  };
  observed?: ObservedImage | null;
}

/** What a model takes an image for. */
export interface ObservedImage {
  observed_role_id?: string;
  observed_image_type?: string;
  observed_fingerprint?: string;
}

export interface SetReviewContext extends ReviewedProduct {
  image_plan: {
    id: string;
    v2: true;
    set_qa: true;
    observed_schema_version: number;
    design_qa_version: number | null;
    count_contract: CountContract | null;
    /** In the order in which the images stand on the sheet: four in a row. */
    slot_ids: string[];
    planned: (ImageDesign | null)[];
    allowed_text_exact: string[];
    visual_dna: (VisualDna | null)[];
    single_image_qa: {
      slot_id: string;
      passed: boolean;
      observed_role_id?: string | null;
      observed_image_type?: string | null;
      observed_text: string;
      observed_fingerprint: string | null;
    }[];
  };
}

export interface SetReviewResult {
  passed?: boolean;
  anchor_verified?: boolean;
  failed_slot_ids?: string[];
  issues?: string[];
  checks?: { issues?: string[]; observed?: ObservedSet };
  observed?: ObservedSet | null;
}

export interface ObservedSet {
  verdict?: 'pass' | 'fail' | 'uncertain';
  hard_issues?: string[];
  slot_observations?: object[];
}

// The next two are refusals of the sidecar. No other refusal of a check says for certain what has become of it.

/** The model has answered something that nobody can compare. */
export const NO_COMPLETE_VERDICT = '图片复核没有返回完整可核对的结论';
/** No model was asked. */
export const NO_VISION_MODEL = '当前未配置可看图模型，保留成品等待图文复核';

/** What the checks of an image have come to. */
export interface SlotReview {
  passed: boolean;
  anchor_verified: boolean;
  /** The seller wants the image made again. */
  manual_rejected?: true;
  /** The picture before had the same faults. Another one would probably cost as much for nothing. */
  repeats_faults?: true;
  previous_review?: SlotReview | null;
  asset_sha256: string;
  at: string;
  checks: { issues: string[] };
  /** The answers, one for each group of photos that the image was compared with. */
  batches?: object[];
  planned?: object | null;
  observed?: (object | null)[];
  fingerprint_observed?: (string | null)[];
}

/** The same for all images together. */
export interface SetReview {
  version: 2;
  status: 'passed' | 'failed';
  scope: 'contact_sheet';
  observed: object;
  set_slot_observations: object[];
  failed_slot_ids: string[];
  issues: string[];
  contact_sheet: { kind: 'qa_only'; path: string; source_slots: string[]; included_in_delivery: false };
  at: string;
}

export interface ContentReview {
  passed: boolean;
  issues: { slot_id: string; issues: string[] }[];
  at: string;
}

/** A check as it was paid for. It is on disk before a model is asked. */
export interface ReviewJournal {
  id: string;
  input_digest: string;
  schema_version: number;
  asset_sha256: string;
  status:
    | 'started'
    | 'completed'
    /** It may have been answered and charged, or its answer can't be read: a person decides. */
    | 'unknown'
    | 'protocol_invalid'
    /** No model was asked, or it gave no verdict. The next run asks again. */
    | 'not_sent'
    | 'no_verdict'
    /** A person lets the same question be asked again. */
    | 'set_aside';
  started_at: string;
  completed_at?: string;
  failed_at?: string;
  error?: string;
  /** The whole answer. */
  result?: object | null;
  provider_calls_added: 1;
}
