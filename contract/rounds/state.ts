import type { SkuDimension, SkuValues } from '../skus/texts.ts';
import type { RoundSnapshot } from './published-round.ts';

/** What is made for each link. The title comes first, and the others follow it. */
export const ROUND_COMPONENTS = ['title', 'images', 'sku'] as const;
export type RoundComponent = (typeof ROUND_COMPONENTS)[number];

/** How far a component is, or a request for one of its parts. */
export type WorkState =
  | 'waiting'
  | 'generating'
  | 'completed'
  /** It costs nothing, and can be tried again. */
  | 'failed'
  /** It may be made and paid, but isn't here yet. A query may bring it, and is repeated by itself. */
  | 'unknown'
  /** The query is under way. */
  | 'querying'
  /** The query has found nothing. Only a new request helps, and that may be charged once more. */
  | 'not_found'
  /** The seller has stopped it before it began. */
  | 'stopped';

/**
 * A round: up to ten listings ("links") that are made from one product. Each has its own title, main images and SKU texts. The
 * sidecar keeps it, and every answer has the whole state.
 */
export interface MultiLinkPlanState {
  plan_id: string;
  /** Counts the changes, so that an older answer is known. */
  revision: number;
  /** The record of the product. */
  parent_record_id: string;
  product_title: string;
  created_at: string;
  /** What the seller has to know about the product, and whether it closes the round for changes. */
  source_notice: string;
  source_blocked: boolean;
  /** It was started, or is planned: nothing in it can be changed any more. */
  frozen: boolean;
  /** What it publishes. Only of a frozen round. */
  snapshot?: RoundSnapshot;
  /** Its first start is still to come. Once that is cancelled, the round can be changed again. */
  planned: boolean;
  links: RoundLink[];
  /** The lowest and the highest price in each of its stores, by the store's id. Only where the sidecar tells them. */
  prices?: Record<string, number[]>;
  /** By link, as all that follows. */
  title: { links: Record<string, TitleEntry> };
  images: { links: Record<string, ImageEntry> };
  sku: { links: Record<string, SkuEntry> };
  /** What was changed and isn't adopted yet. */
  manual_changes: Record<string, ManualChanges>;
}

export interface RoundLink {
  link_id: string;
  /** What the seller knows the link by, from 1. */
  display_index: number;
  /** False when the seller has switched it off. */
  active: boolean;
}

/** How far the title or the SKU texts of a link are. */
export interface TextStatus {
  status: WorkState;
  /** Why it has failed, or comes later. Empty otherwise. */
  error: string;
}

export interface TitleEntry {
  status: TextStatus;
  /** Empty until there is one. */
  current_title: string;
  /** Oldest first. */
  versions: TitleVersion[];
  current_version_id: string;
  request: { request_id: string; state: WorkState } | null;
}

export interface TitleVersion {
  version_id: string;
  text: string;
  /** How the model has understood the product. Null for a title that the seller has typed. */
  analysis: TitleAnalysis | null;
}

/** Each value is a text, or a list of texts. */
export type TitleAnalysis = Partial<Record<(typeof TITLE_ANALYSIS_KEYS)[number], unknown>> &
  Record<string, unknown>;

export const TITLE_ANALYSIS_KEYS = [
  'product_type',
  'product_terms',
  'brand',
  'category',
  'attributes',
  'product_core',
  'core_keywords',
  'audiences',
  'uses',
  'selling_points',
] as const;

export interface ImageEntry {
  slots: ImageSlot[];
  /** The ids of the slots, the first image of the listing first. */
  order: string[];
  /** Paused: what is under way comes, and nothing else begins. */
  scheduler: { state: 'idle' | 'running' | 'paused' };
}

/** The place of a main image. */
export interface ImageSlot {
  slot_id: string;
  /** From 1. It stays when the images are put into another order. */
  display_index: number;
  /** What the image shows, such as "白底首图". */
  label: string;
  /** Oldest first. All that was ever made or chosen for this place stays here. */
  versions: ImageVersion[];
  /** Empty while there is no image. */
  current_version_id: string;
  /** The request for its first image, or for the next one while it has none. */
  request: ImageSlotRequest;
  /** How far it resembles another image of the round, for the seller; empty when it doesn't. */
  similarity_reminder: string;
  /** What else the seller should know, such as an image that came late. */
  notice: string;
}

export interface ImageVersion {
  version_id: string;
  /** Whether a model has made it, or the seller has chosen the file. */
  source: 'model' | 'seller';
  sha256: string;
}

export interface ImageSlotRequest {
  /** Empty before the first request. */
  request_id: string;
  state: WorkState;
  /** Why it has failed, or waits while `state` is generating: then it is sent again by itself. */
  error: string;
}

export interface SkuEntry {
  status: TextStatus;
  /** Both change whenever the texts do. */
  revision: number;
  preparation_revision: number;
  rows: SkuTextRow[];
  /** The texts into which the proposed words could not be put. */
  failures: { dimension: SkuDimension; error: string }[];
}

/** The texts of a SKU, now and in the product. */
export interface SkuTextRow extends SkuValues {
  code: string;
  before1: string;
  before2: string;
}

/** Each of them waits for the seller, who adopts or drops it. */
export interface ManualChanges {
  title?: { title: string };
  images?: ImageChange[];
  sku?: { rows: SkuTextRow[] };
}

/** Another image for a place that has one already. */
export interface ImageChange {
  slot_id: string;
  /** The new image, once it is there. It is one of the slot's versions and stays that, whatever the seller decides. */
  version_id: string;
  request: ImageSlotRequest;
}

/** An earlier round of a product. */
export interface MultiLinkRound {
  plan_id: string;
  created_at: string;
  link_count: number;
  /** The ids of its stores' records. */
  stores: string[];
  published_store_ids: string[];
  /** Whether a new round can begin with its content. */
  copyable: boolean;
}

/** How far the image of a place is. Once there is one, its request says nothing any more. */
export function slotState({
  current_version_id,
  request,
}: Pick<ImageSlot, 'current_version_id' | 'request'>): WorkState {
  return current_version_id ? 'completed' : request.state;
}
