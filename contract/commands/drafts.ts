import type {
  ReviewOrder,
  SetReviewContext,
  SetReviewResult,
  SlotReviewContext,
  SlotReviewResult,
} from '../images/reviews.ts';
import type {
  AttributeFillRequest,
  AttributeRequest,
  AttributeSchema,
  AttributeSuggestion,
  SpecOptions,
  SpecOptionsRequest,
} from '../listings/category-rules.ts';
import type {
  AddedImages,
  ApprovedDraft,
  AssetCategory,
  Draft,
  DraftCheck,
  DraftCheckRequest,
  DraftForm,
  DraftSummary,
  DraftWithImages,
  ImportedFolder,
  PickedImages,
  SkuImageMatch,
  TidyPreview,
  TitleOrder,
  TitleSuggestions,
  TitleVerdict,
} from '../listings/drafts.ts';
import type {
  BuilderLinkPreview,
  LinkConsent,
  LinkPreviewOrder,
  LoggedOut,
} from '../listings/link-preview.ts';
import type { StoreObservation, StoreObservationRequest } from '../listings/store-observation.ts';
import type { ClassificationOrder } from '../products/category-and-benchmark.ts';
import type {
  PhotoOrder,
  RecognizedPhoto,
  RecognizedSkus,
  SkuTextOrder,
} from '../products/photo-recognition.ts';
import type { PlanOrder, PlanProposal } from '../products/plan-proposal.ts';
import type { ProductTemplate, UploadedFile } from '../products/template.ts';
import type { LiveTable, ProductSource, SourceOrder, SourceRecords } from '../skus/source-tables.ts';
import type { SkuCopyCandidate, SkuCopyOrder } from '../skus/texts.ts';
import type { CategoryRecommendation } from '../sourcing/preview.ts';
import { both, host, type Nothing, page } from './declare.ts';

/** Listing drafts, from the empty form to the record that the stores publish. */
export const draftsCommands = {
  'builder.list': both.toSidecar<Nothing, DraftSummary[]>(),
  'builder.get': both.toSidecar<{ id: string }, Draft>(),
  'builder.create': both.toSidecar<{ copy_id?: string }, Draft>(),
  'builder.delete': page.toSidecar<{ id: string }, void>(),
  'builder.save': both.toSidecar<{ id: string; revision: number; form: DraftForm }, Draft>(),
  'builder.check': both.toSidecar<DraftCheckRequest, DraftCheck>(),
  'builder.commit': both.toSidecar<{ id: string }, Draft>(),
  'builder.authorize': both.toSidecar<{ id: string }, Draft>(),
  'builder.classify': page.toSidecar<{ id: string; asset_id: string; category: AssetCategory }, Draft>(),
  'builder.reorder_images': page.toSidecar<{ id: string; revision: number; order: string[] }, Draft>(),
  'builder.pick_folder': page.toHost<{ id: string }, DraftWithImages | null>(),
  'builder.pick_images': both.toHost<PickedImages, DraftWithImages | null>(),
  'builder.folder_batch': page.toSidecar<{ id: string; revision: number }, DraftWithImages>(),
  'builder.link_read': page.toHost<{ id: string; revision: number; url: string }, BuilderLinkPreview>(),
  'builder.link_apply': page.toSidecar<LinkConsent, DraftWithImages>(),
  'builder.link_logout': page.toHost<Nothing, LoggedOut>(),
  'builder.titles': page.toSidecar<{ id: string; revision: number }, TitleSuggestions>(),
  'builder.organize': page.toSidecar<{ id: string; revision: number }, TidyPreview>(),
  'builder.match_images': page.toSidecar<{ id: string }, SkuImageMatch>(),
  'builder.preview': page.toSidecar<{ id: string; asset_id: string }, string>(),
  'builder.copy_task': page.toSidecar<{ record_id: string }, { id: string }>(),
  'builder.category_options': page.toSidecar<{ parents: string[] }, string[]>(),
  'builder.category_attributes': both.toSidecar<AttributeRequest, AttributeSchema>(),
  'builder.spec_options': both.toSidecar<SpecOptionsRequest, SpecOptions>(),
  'builder.import_folder': host.toSidecar<ImportedFolder, DraftWithImages>(),
  'builder.add_images': host.toSidecar<AddedImages, DraftWithImages>(),
  'builder.link_preview': host.toSidecar<LinkPreviewOrder, BuilderLinkPreview>(),
  'builder.sop_prepare_commit': host.toSidecar<ApprovedDraft, Draft>(),
  'builder.sop_commit': host.toSidecar<ApprovedDraft, Draft>(),
  'builder.sop_title_validate': host.toSidecar<
    { id: string; revision: number; title: string },
    TitleVerdict
  >(),
  'builder.sop_plan': host.toSidecar<PlanOrder, PlanProposal>(),
  'builder.sop_titles': host.toSidecar<TitleOrder, { titles: string[]; model: string }>(),
  'builder.sop_sku_copy': host.toSidecar<SkuCopyOrder, { candidates: SkuCopyCandidate[] }>(),
  'builder.sop_sources': host.toSidecar<SourceOrder, LiveTable | SourceRecords | ProductSource>(),
  'builder.sop_store_options': host.toSidecar<StoreObservationRequest, StoreObservation>(),
  'builder.sop_attribute_fill': host.toSidecar<
    AttributeFillRequest,
    { suggestions: AttributeSuggestion[]; notice: string }
  >(),
  'builder.sop_image_review': host.toSidecar<ReviewOrder<SetReviewContext>, SetReviewResult>(),
  'builder.sop_single_image_review': host.toSidecar<ReviewOrder<SlotReviewContext>, SlotReviewResult>(),
  'builder.product_classification': host.toSidecar<ClassificationOrder, unknown>(),
  'builder.product_intake_recognize': host.toSidecar<
    PhotoOrder | SkuTextOrder,
    RecognizedPhoto | RecognizedSkus
  >(),
  'builder.product_template': host.toSidecar<UploadedFile, ProductTemplate>(),
  /** The likeliest first. */
  'builder.category_recommend': host.toSidecar<
    { title: string; attributes: { value: string }[]; source_category: string },
    CategoryRecommendation[]
  >(),
};
