import type { AttributeSchema } from '../listings/category-rules.ts';

export { isValidPublishDate } from '../days.ts';
export { builderFieldIssues, takesOnlyOptions } from './attributes.ts';
export { attributeScope, builderCheckSignature } from './check-signature.ts';
export { builderCheckHints, isFault } from './hints.ts';
export { builderImageCategories } from './image-categories.ts';
export { ListingCheckSections } from './missing-by-section.ts';
export { builderSkuIssues, type SkuIssues } from './skus.ts';

/**
 * Judges a draft on screen, without the formal check: what is missing, for which store, and where. The rules are pure
 * functions, called again whenever a screen shows their result.
 */

/** The areas of the builder page that are judged, and its anchors. */
export type SectionKey = 'target' | 'basic' | 'materials' | 'category' | 'sku' | 'formal';

/** `qualification` is an area that no section judges. */
export type IssueTarget = SectionKey | 'qualification';

export type ReadinessStatus = 'ready' | 'warning' | 'blocked' | 'needs_check' | 'passed' | 'expired';

/** The words that the seller reads. */
export type IssueKind = '缺失' | '冲突' | '预警' | '提醒' | '需确认' | '建议' | '可自动处理';

export interface CheckIssue {
  kind: IssueKind;
  target: IssueTarget;
  message: string;
  /** The attribute that it is about; empty for the category itself. */
  attribute?: string;
  sku_id?: string;
}

export interface CheckSection {
  key: SectionKey;
  label: string;
  status: ReadinessStatus;
  issues: string[];
  /** The same issues for the list of hints, except those that the list already has for each SKU. */
  hints: CheckIssue[];
}

/** The marketplace's rules that are on screen, and the draft, store and category that they were read for. */
export interface AttributeState {
  scope: string;
  schema: AttributeSchema & {
    /** The seller has confirmed the category against that of the source product. */
    source_confirmed?: boolean;
  };
}

export interface ListingReadiness {
  label: string;
  sections: CheckSection[];
  passed: number;
  total: number;
  attributeIssues: CheckIssue[];
  /** What each chosen store still lacks. */
  storeChecks: { id: string; missing: string[] }[];
  summary: { main: number; detail: number; sku: number; attributes: number };
}
