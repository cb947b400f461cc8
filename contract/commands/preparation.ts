import type { IntakeReceipt, IntakeRequest } from '../intake.ts';
import type { JobView } from '../jobs.ts';
import type { PlanStart, SourcePreview, TemplatePreview } from '../product-entry.ts';
import type { ReferencePreview } from '../product-reference.ts';
import type { UploadedFile } from '../product-template.ts';
import type { ProductSource } from '../source-tables.ts';
import { both, host, type Payload, page } from './declare.ts';

/** A product that is being prepared for a listing: where its data comes from, its facts and its photos. */
export const preparationCommands = {
  'sop.plan_start': both.toHost<PlanStart, JobView>(),
  'sop.product_entry': page.toHost(),
  'sop.product_sources': page.toHost<Payload, SourcePreview | ProductSource>(),
  'sop.product_template_preview': both.toHost<UploadedFile, TemplatePreview>(),
  'sop.product_template_download': page.toHost(),
  'sop.product_reference_preview': page.toHost<{ url: string }, ReferencePreview>(),
  'sop.benchmark_preview': page.toHost(),
  'sop.product_classification_recommend': host.toHost(),
  'sop.preparation_create': page.toHost(),
  'sop.preparation_intake_recognize': page.toHost<IntakeRequest, IntakeReceipt>(),
  'sop.preparation_attach': page.toHost(),
  'sop.preparation_save': page.toHost(),
  'sop.preparation_request': page.toHost(),
  'sop.preparation_confirm': page.toHost(),
  'sop.preparation_review': page.toHost(),
  'sop.preparation_titles': page.toHost(),
  'sop.preparation_title_select': page.toHost(),
  'sop.preparation_sku_produce': page.toHost(),
  'sop.preparation_sku_confirm': page.toHost(),
  'sop.preparation_category_rules': page.toHost(),
  'sop.preparation_attribute_ai_fill': page.toHost(),
  'sop.preparation_verify_store': page.toHost(),
  'sop.preparation_product_classification_recommend': page.toHost(),
  'sop.preparation_product_classification_adopt': page.toHost(),
  'sop.preparation_benchmark_save': page.toHost(),
  'sop.preparation_attributes_save': page.toHost(),
  'sop.preparation_listing_prepare': page.toHost(),
  'sop.preparation_listing_save': page.toHost(),
  'sop.preparation_image_prepare': page.toHost(),
};
