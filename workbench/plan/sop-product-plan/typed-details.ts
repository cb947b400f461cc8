/*
 * Adds an optional category list and an optional image system version to the context of the detail
 * template. Both may be left out, so code that reads them has to cope with undefined, and for the
 * category with null too.
 */
import type { DetailPlan, DetailType, ImageSlot } from '../../../contract/image-suite.ts';
import type { DetailContext } from '../../../images/design/sop-detail-template/validate.ts';

/** What detail images are made from and checked against. */
export type TypedDetailContext = DetailContext & {
  category?: string[] | null;
  image_system_version?: number;
};

export function buildTypedDetailPlan(
  _base: { category?: string[] | null; requested_types?: DetailType[] },
  _context: TypedDetailContext,
): DetailPlan {
  throw new Error('not built yet');
}
export function validateTypedDetailPlan(_plan: DetailPlan, _context: TypedDetailContext): DetailPlan {
  throw new Error('not built yet');
}
export function detailImageProjection(_item: ImageSlot, _index: number): ImageSlot {
  throw new Error('not built yet');
}
