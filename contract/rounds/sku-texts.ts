import type { DraftForm } from '../listings/drafts.ts';
import type { PreparationRecord } from '../products/preparation.ts';
import type {
  FactConflictWarning,
  SkuCopyCandidate,
  SkuCopyDraftChange,
  SkuCopyEditorState,
  SkuCopyOrder,
  SkuCopyPreview,
  SkuDimension,
} from '../skus/texts.ts';
import type { SkuRulesPreview } from './frozen-source.ts';
import type { MultiLinkPlanState } from './state.ts';

/** A link as the module for SKU texts works on it: with its own copy of the product's form. */
export interface LinkJob {
  id: string;
  revision: number;
  preparation_revision: number;
  form: DraftForm;
  preparation: LinkPreparation;
  source_digest: string;
}

export interface LinkPreparation extends PreparationRecord {
  /** The texts in which a person has changed something. No proposal replaces them by itself. */
  draft_change?: Partial<Record<SkuDimension, true>>;
}

export interface LinkState {
  job: LinkJob;
  state: MultiLinkPlanState;
  /** Only in the answer to a preview. */
  preview?: SkuCopyPreview;
}

/** The counts are only in the answer to a replacement. */
export interface ReplacedLinkState extends LinkState {
  hit_sku_count?: number;
  replacement_count?: number;
  fact_conflict_warnings?: FactConflictWarning[];
}

/** What a page does with a link's SKU texts. All but `get` name the revisions that it shows. */
export type SharedSkuWork =
  | { operation?: 'get' }
  | ({
      operation: 'draft_changed';
      change: Omit<SkuCopyDraftChange, 'editor_state'>;
      editor_state: SkuCopyEditorState;
    } & ShownRevisions)
  | ({ operation: 'sku_copy_preview'; rules?: unknown; restore?: true } & ShownRevisions)
  | ({ operation: 'sku_copy_apply'; token: string; confirmed_claims: string[] } & ShownRevisions)
  | ({
      operation: 'sku_copy_replace';
      search: string;
      replacement: string;
      scope: 'all' | 'selected';
      sku_ids: string[];
    } & ShownRevisions)
  | ({ operation: 'sku_copy_candidates'; request: SkuCopyOrder['request'] } & ShownRevisions)
  | ({ operation: 'sku_claims_import' } & ShownRevisions)
  | ({ operation: 'save_and_adopt' | 'discard' } & ShownRevisions);

export interface ShownRevisions {
  revision: number;
  preparation_revision: number;
}

/** What the host has worked out on its copy of a link. */
export interface SharedSkuResult {
  kind: 'preview' | 'apply' | 'replace' | 'import';
  /** Only when texts have changed. */
  form?: DraftForm;
  preparation: LinkPreparation;
  stats?: Pick<ReplacedLinkState, 'hit_sku_count' | 'replacement_count' | 'fact_conflict_warnings'>;
}

/** Asks the host to put proposed words into one of a link's two texts, without a person. */
export interface SkuApplyRequest {
  mode: 'auto_apply';
  /** "sku-auto-" and 32 hex digits. */
  request_id: string;
  /** "sku-auto." and 32 hex digits. */
  auto_id: string;
  plan_id: string;
  link_id: string;
  dimension: SkuDimension;
  /** "sku-shared." and an id. It names the proposal in the link's own record. */
  candidate_request_id: string;
  candidate: SkuCopyCandidate;
  source_digest: string;
}

export type SkuRequestResult =
  /** The confirmed facts allow the words. Nothing has changed so far. */
  | { state: 'completed'; preview: SkuRulesPreview; result?: undefined }
  | { state: 'completed'; result: { dimension: SkuDimension; state: 'applied'; job: LinkJob } }
  | { state: 'failed'; error: string };

/** Why proposed words weren't put into a text: it stays as the seller has made it, and that is no failure. */
export const COLUMN_TOUCHED = '该规格列已有人工或历史应用，保留原文案';
