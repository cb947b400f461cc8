import type { DraftSku } from '../listings/drafts.ts';
import type { ProductFact } from '../products/preparation.ts';
import type { ImageDesign, VisualDna } from './designs.ts';
import type { T1Card } from './marketing-image.ts';
import type { StoreStyleVisual } from './store-styles.ts';
import type {
  CountContract,
  DetailType,
  ImageInProduction,
  ImageKind,
  ImageSlot,
  SlotRecipe,
} from './suite.ts';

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
