import type { Attachment } from './attachments.ts';
import type { DraftForm } from './drafts.ts';
import type { ProductFact } from './preparation.ts';
import type { SourceImage } from './source-images.ts';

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
  requirements: Record<string, unknown>;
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

export type ProgressStatus = 'working' | 'uncertain' | 'failed' | 'manual_review';

/** The product as it was when something was ordered for it. Most of it goes when nobody needs it any more. */
export interface ProductionInput {
  facts?: ProductFact[];
  form?: DraftForm;
  source_images?: Partial<SourceImage>[];
  /** They are the source images when there is no list of those. */
  attachments?: Attachment[];
  [key: string]: unknown;
}

/** A delivery that was accepted. */
export interface AcceptedReceipt {
  /** Of the whole receipt. The same receipt may come again, another one with its id may not. */
  fingerprint: string;
  request_id: string;
  assets: DeliveredAsset[];
  evidence: string;
  at: string;
  [key: string]: unknown;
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
  [key: string]: unknown;
}
