import type { Draft, DraftSku } from '../listings/drafts.ts';
import type { PreparationRecord, ProductFact } from '../products/preparation.ts';
import type { DIMENSIONS, LengthBudget, LengthCheck } from './sop-sku-limits.ts';

/** The two texts of a SKU. */
export type SkuValues = Pick<DraftSku, 'id' | SkuDimension>;
export type SkuDimension = (typeof DIMENSIONS)[number];

/** Puts advertising words around the original texts of SKUs. Without ids it holds for all of them. */
export interface SkuCopyRule {
  dimension: SkuDimension;
  prefix: string;
  suffix: string;
  /** When the added words are true. */
  conditions: string;
  sku_ids?: string[];
  sku_id?: string;
}

/** Words that were added to SKU texts. Somebody has to answer for them. */
export interface CopyClaim {
  text: string;
  conditions: string;
  /** The digest of the product for which the words were checked. */
  scope: string;
  key: string;
  confirmed: boolean;
}

/** SKU texts as they would be. Only with its token can they be applied, and only while nothing else has changed. */
export interface SkuCopyPreview {
  rules: SkuCopyRule[];
  operation?: string;
  /** Replaced words are in the draft like all others. Local programs may still ask. */
  manual_display: false;
  length_check: LengthCheck;
  token: string;
  /** Of the draft. */
  revision: number;
  preparation_revision: number;
  scope: string;
  originals: OriginalValues;
  rows: SkuCopyRow[];
  claims: CopyClaim[];
  warnings: string[];
  fact_conflict_warnings: FactConflictWarning[];
  repairs: SkuTextRepair[];
  restore: boolean;
}

/** The texts around which advertising words stand, by the SKU's id. */
export type OriginalValues = Record<string, SkuValues>;

export interface SkuCopyRow extends SkuValues {
  /** The draft's texts as they are now. */
  before1: string;
  before2: string;
}

/** A text that says the opposite of the source. The seller has to check it. */
export interface FactConflictWarning {
  id: string;
  dimension: SkuDimension;
  message: string;
}

/** A text that was not taken, because nothing supports its words. The original stays. */
export interface SkuTextRepair {
  id: string;
  dimension: SkuDimension;
  value: string;
  reason: string;
}

/** Texts on their way into a draft, until the answer arrives. */
export interface SentSkuCopy extends Pick<AppliedSkuCopy, 'rules' | 'originals' | 'suggested' | 'replaced'> {
  /** The draft and its texts before. */
  revision: number;
  before: SkuValues[];
  claims: CopyClaim[];
}

/** By the SKU's id. */
export type SkuTexts = Record<string, Partial<Record<SkuDimension, string>>>;

/** What was last applied to a product's SKU texts. */
export interface AppliedSkuCopy {
  rules: SkuCopyRule[];
  originals: OriginalValues;
  suggested: SkuValues[];
  /** The draft's texts as they were accepted. */
  applied: SkuValues[];
  at: string;
  /** What originals said before the seller replaced something in them. A restore brings it back. */
  replaced?: SkuTexts;
}

/** Words that the seller has accepted by applying them. */
export interface AcceptedClaim extends CopyClaim {
  source: string;
  at: string;
}

/** Words that were confirmed elsewhere, such as by the manufacturer. */
export interface ImportedClaim {
  text: string;
  conditions: string;
  scope: string;
  source: string;
  confirmed_at: string;
  source_sha256: string;
  record_hash: string;
}

/** The file from which such words are imported. */
export interface ClaimConfirmation {
  status: 'user_confirmed';
  confirmation_source: string;
  confirmed_at: string;
  confirmed_by: string;
  /** Names the SPU. */
  scope: string;
  texts: string[];
  conditions: string;
  source: string;
  source_sha256: string;
}

/** Reads or changes the SKU texts of a draft that the seller has filled in. */
export interface BuilderSkuCopyRequest {
  builder_id: string;
  action?: BuilderSkuCopyAction;
  /** The revisions that the page shows. Only "get" needs none. */
  revision?: number;
  preparation_revision?: number;
  /** What else the action needs. */
  [key: string]: unknown;
}

export type BuilderSkuCopyAction =
  | 'get'
  | 'sku_copy_preview'
  | 'sku_copy_apply'
  | 'sku_copy_replace'
  | 'sku_limits'
  | 'sku_claims_import'
  | 'sku_copy_candidates';

/** A draft with what is known about its SKU texts. The counts are only in the answer to a replacement. */
export interface DraftWithCopy extends Draft {
  preparation: PreparationRecord;
  hit_sku_count?: number;
  replacement_count?: number;
  fact_conflict_warnings?: FactConflictWarning[];
}

/** Asks a model for words around the SKU texts of a draft. */
export interface SkuCopyOrder {
  id: string;
  revision: number;
  context: {
    name: string;
    facts: ProductFact[];
    direction: string;
    sku_originals: SkuValues[];
    length_budget: LengthBudget;
  };
  request: {
    dimension: SkuDimension;
    approach?: string;
    /** In the seller's words. */
    requirement?: string;
    candidate_count?: number;
    position?: WordsPosition;
  };
}

export interface SkuCopyCandidate {
  prefix: string;
  suffix: string;
  conditions?: string;
}

export interface SkuCopyCandidates {
  candidates: SkuCopyCandidate[];
  length_budget: LengthBudget;
}

/** Where words are added to the original texts. */
export type WordsPosition = 'prefix' | 'suffix' | 'both';

/** A rule while the seller works on it. */
export interface SkuCopyRuleDraft extends Omit<SkuCopyRule, 'sku_id'> {
  /** Empty for all SKUs, "__selected__" for the ticked ones, "__saved__" for those in `sku_ids`, or the id of one SKU. */
  sku_id: string;
}

/** Words that a model has proposed for one of the two texts. */
export interface ProposedWords extends SkuCopyCandidate {
  dimension: SkuDimension;
}

/** What the seller has entered in the editor of the SKU texts. */
export interface SkuCopyEditorState {
  /** One for each of the two texts. */
  rules: SkuCopyRuleDraft[];
  /** The texts that get words. */
  enabled: SkuDimension[];
  position: WordsPosition;
  approach: string;
  /** What the model is told, in the seller's words. */
  requirement: string;
  searchText: string;
  replacementText: string;
  replacementScope: 'all' | 'selected';
  candidates: ProposedWords[];
  /** Ids of the ticked SKUs. */
  selected: string[];
}

/** One change in that editor. */
export type SkuCopyEdit =
  | { kind: 'rule_scope'; dimension: SkuDimension; sku_id: string }
  | { kind: 'dimensions'; value: SkuDimension[] }
  | { kind: 'approach' | 'position' | 'requirement'; value: string }
  | { kind: 'search_text' | 'replace_text' | 'replace_scope' | 'generate' }
  | { kind: 'generated'; candidate_count: number }
  | { kind: 'candidate_edit'; dimension: SkuDimension; prefix?: string; suffix?: string };

export type SkuCopyDraftChange = SkuCopyEdit & { editor_state: SkuCopyEditorState };
