import type { ImageDraft, PhotoTarget } from '../images/plan-draft.ts';
import type { DraftAttribute, DraftForm } from '../listings/drafts.ts';
import type { JobView, ProductView, ProductWithFiles } from '../products/listing-jobs.ts';
import type { ProductReference, ReferencePreview } from '../products/marketplace-product.ts';
import type { ProductionModule, ProductionRequest } from '../products/orders.ts';
import type { IntakeReceipt, IntakeRequest } from '../products/photo-recognition.ts';
import type { ExecutionPolicy } from '../products/plan.ts';
import type {
  HandedPhoto,
  PhotoPart,
  PlanStart,
  SourcePreview,
  TemplatePreview,
} from '../products/plan-start.ts';
import type {
  FrozenCategoryRules,
  ProductData,
  ReadinessIssue,
  ShownProduct,
} from '../products/preparation.ts';
import type { UploadedFile } from '../products/template.ts';
import type { ProductSource } from '../skus/source-tables.ts';
import { both, host, type Payload, page } from './declare.ts';

/** A product that is being prepared for a listing: where its data comes from, its facts and its photos. */
export const preparationCommands = {
  'sop.plan_start': both.toHost<PlanStart, ProductView>(),
  /** Opens a product, or starts one from a file that the seller chooses. Null when the dialog was cancelled. */
  'sop.product_entry': page.toHost<
    { id?: string; content?: string; legacy_import?: boolean },
    ProductView | null
  >(),
  'sop.product_template_preview': both.toHost<UploadedFile, TemplatePreview>(),
  /** Takes a photo of a new product. The answer to its last part is the photo, earlier ones are null. */
  'sop.product_photo': both.toHost<PhotoPart, HandedPhoto | null>(),
  'sop.product_template_download': page.toHost<
    { format: 'xlsx' },
    { ok: true; path: string } | { cancelled: true }
  >(),
  'sop.product_reference_preview': page.toHost<{ url: string }, ReferencePreview>(),
  'sop.product_classification_recommend': host.toHost(),
  'sop.preparation_intake_recognize': page.toHost<IntakeRequest, IntakeReceipt>(),
  /** The seller chooses the files in a dialog. Those that can be used are added. Null when it was cancelled. */
  'sop.preparation_attach': page.toHost<
    ShownProduct & {
      role?: 'style_reference';
      /** Then one photo is chosen, and it is stored together with the draft as the page has it. */
      target?: PhotoTarget;
      draft?: ImageDraft;
      draft_revision?: number;
      plan_revision?: number;
    },
    ProductWithFiles | null
  >(),
  'sop.preparation_save': both.toHost<
    ShownProduct & { data?: ProductData; form?: DraftForm; restore_sku_id?: string },
    ProductView
  >(),
  'sop.preparation_confirm': page.toHost<
    ShownProduct & {
      next_step?: number;
      /** Store, categories and names of the SKUs' texts, as the seller has checked them. */
      options_confirmation?: { selection: string[] };
      /** Only what is needed before images are made. */
      basics_only?: boolean;
    },
    ProductView
  >(),
  'sop.preparation_sku_produce': page.toHost<ShownProduct, ProductView>(),
  'sop.preparation_sku_confirm': page.toHost<ShownProduct, ProductView>(),
  'sop.preparation_category_rules': page.toHost<
    ShownProduct & { force_refresh?: boolean },
    ProductView & { category_rules: FrozenCategoryRules }
  >(),
  'sop.preparation_verify_store': page.toHost<ShownProduct & { editor_url?: string }, ProductView>(),
  'sop.preparation_product_classification_recommend': page.toHost<ShownProduct, ProductView>(),
  'sop.preparation_attributes_save': page.toHost<
    ShownProduct & { attributes: DraftAttribute[] },
    ProductView
  >(),
  'sop.preparation_listing_prepare': page.toHost<
    ShownProduct & {
      plan_revision: number;
      confirmed_rule_hits?: string[];
      /** Replaces what the plan says about it. */
      execution_policy?: ExecutionPolicy;
    },
    ProductView
  >(),
  'sop.preparation_listing_save': page.toHost<ShownProduct & { frozen_version_id: string }, ProductView>(),

  // No page sends the following yet.
  'sop.product_sources': page.toHost<Payload, SourcePreview | ProductSource>(),
  'sop.benchmark_preview': page.toHost<ShownProduct & { url: string; rerun?: boolean }, JobView>(),
  /** The same `external_request_id` gets the same product again. */
  'sop.preparation_create': page.toHost<
    { name: string; source: string; external_request_id: string },
    ProductView
  >(),
  'sop.preparation_request': page.toHost<ShownProduct & { module: ProductionModule }, ProductionRequest>(),
  'sop.preparation_review': page.toHost<ShownProduct, { id: string; issues: ReadinessIssue[] }>(),
  'sop.preparation_titles': page.toHost<
    ShownProduct,
    /** A notice says why there are none. */
    { titles: string[]; model: string; request_id: string } | { titles: []; notice: string }
  >(),
  'sop.preparation_title_select': page.toHost<
    ShownProduct & { request_id: string; title: string },
    ProductView
  >(),
  'sop.preparation_attribute_ai_fill': page.toHost<
    ShownProduct & { model_id?: string; refill?: boolean; overwrite_ai?: boolean },
    ProductView & { attribute_ai_result: { applied_count: number; notice: string } }
  >(),
  'sop.preparation_product_classification_adopt': page.toHost<
    ShownProduct & { candidate_id?: string; manual?: { name: string; path: string[] } },
    ProductView
  >(),
  'sop.preparation_benchmark_save': page.toHost<
    ShownProduct & { url?: string; profile?: ProductReference; error?: string; rerun?: boolean },
    ProductView
  >(),
  'sop.preparation_image_prepare': page.toHost<ShownProduct, ProductView & { image_request_id: string }>(),
};
