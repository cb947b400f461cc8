import type { DraftSku } from '../../contract/drafts.ts';
import type { ImageSlot, PlanningSource } from '../../contract/image-suite.ts';

/** What decides how the photos of an image are chosen. */
export interface AnchorContext {
  image_system_version?: number;
  image_content_version?: number;
  form?: { skus?: Pick<DraftSku, 'id'>[] };
}

export interface SkuReferenceIssue {
  slot_id: string;
  sku_id: string;
  code: 'sku_reference_missing' | 'sku_fact_missing' | 'sku_anchor_missing';
  reason: string;
}

const NOT_BUILT = () => new Error('not built yet');

export function isAnchor(_source: PlanningSource): boolean {
  throw NOT_BUILT();
}
export function requirePrimary(_sources: PlanningSource[]): void {
  throw NOT_BUILT();
}
export function referencesForSlot(
  _sources: PlanningSource[],
  _slot: ImageSlot,
  _context: AnchorContext,
): PlanningSource[] {
  throw NOT_BUILT();
}
export function anchorPrompt(_slot: ImageSlot, _references: PlanningSource[]): string {
  throw NOT_BUILT();
}
export function skuReferenceIssues(
  _sources: PlanningSource[],
  _slots: ImageSlot[],
  _context: AnchorContext,
): SkuReferenceIssue[] {
  throw NOT_BUILT();
}
