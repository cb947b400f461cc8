/*
 * Turns a title or a list of selling points that the seller has typed into a changed copy of the
 * plan. The input is unknown, so each function checks its form first and refuses what doesn't fit.
 */
import type { SellingPoint } from '../../../../contract/image-suite.ts';
import { asText, isRecord } from '../../../../contract/payload.ts';
import type { ProductPlan } from '../../../../contract/product-plan.ts';
import { type PlannedProduct, sellingPointsOf } from '../../../../images/plans/planned-product.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { planFields, usableCopy } from '../../adopted-copy.ts';
import { finalTitle } from '../../orders/results/title.ts';

const POINT_FIELDS = ['text', 'fact_ids'];

export function editTitle(plan: ProductPlan, wish: unknown): ProductPlan {
  const typed = asText(wish).trim();
  if (!typed) throw refuse('标题不能为空');
  return { ...plan, ...planFields([{ skill: 'title', value: finalTitle(typed), source: 'manual' }], plan) };
}

export function editPoints(plan: ProductPlan, wish: unknown, product: PlannedProduct): ProductPlan {
  if (!Array.isArray(wish)) throw refuse('核心卖点必须是列表');
  if (!wish.every(isPoint)) throw refuse('每条卖点都要有文字和依据的商品事实');
  // Images name the selling points that they show.
  const known = new Map(sellingPointsOf(product).map(point => [point.text, point]));
  // The typed text and facts win, and whatever else the known point has is kept. A point with a
  // new wording matches none and has just its own two fields.
  const points = wish.map(point => ({ ...known.get(point.text), ...point }));
  return { ...plan, selling_points: usableCopy(product.preparation, 'selling_points', points) };
}

/**
 * A further key makes the point invalid, so other fields can come only from the known points.
 */
function isPoint(point: unknown): point is SellingPoint {
  return (
    isRecord(point) &&
    Object.keys(point).every(key => POINT_FIELDS.includes(key)) &&
    typeof point.text === 'string' &&
    Array.isArray(point.fact_ids)
  );
}
