/*
 * Changes the title or the selling points of a plan to what the seller wants. setTitle is a whole
 * action: it checks the title, adopts it for the product and stores a new plan revision. The two
 * edit functions only return a changed plan and leave storing it to their caller.
 */
import type { SellingPoint } from '../../../../contract/images/planned-image.ts';
import { asText, isRecord } from '../../../../contract/payload.ts';
import { type ProductPlan, TITLE_SOURCES } from '../../../../contract/products/plan.ts';
import { type PlannedProduct, sellingPointsOf } from '../../../../images/plans/planned-product.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { ruleHits } from '../../../plan/sop-product-plan/index.ts';
import { adoptText, planFields, titleDecision, usableCopy } from '../../adopted-texts.ts';
import { finalTitle } from '../../title-check.ts';
import type { ActionStep } from '../../work.ts';
import { changePlan, type RevisedRecord, shownPlan, storeRevision } from '../revise.ts';

const POINT_FIELDS = ['text', 'fact_ids'];

export const setTitle: ActionStep<'plan_title_set'> = async (work, services) => {
  const { body } = work;
  const { proposed, rule_words } = shownPlan(work);
  const source = TITLE_SOURCES.find(known => known === body.source) ?? 'manual';
  // Stays undefined unless the seller restores the original, which is how the check below tells
  // the two cases apart.
  const original =
    source === 'restore_original' ? (proposed.title_decision?.original_title ?? '').trim() : undefined;
  // When restoring, the title may be left out. If one is sent, it has to equal the original after
  // trimming.
  const typed = asText(body.title ?? original).trim();
  if (original !== undefined && typed !== original) throw refuse('恢复原值不能替换为其他标题');
  const title = finalTitle(typed);
  // The earlier decision is spread first, so the original title stays on record for a later
  // restoring.
  const title_decision = titleDecision(title, { ...proposed.title_decision, source });
  // Comes before the text is adopted, so a plan that can't be changed leaves the product's adopted
  // title alone.
  const plan = changePlan(work, (current): ProductPlan => ({ ...current, title, title_decision }));
  await adoptText(work, services, { skill: 'title', value: title, source: 'manual' });
  // The hits are found anew in the changed plan, as those of the old title may no longer apply.
  const changes: RevisedRecord = { proposed: plan, rule_hits: ruleHits(plan, rule_words) };
  return storeRevision(work, services, changes, { source: 'product_plan.title_set', generated_by: source });
};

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
  // Points are matched by their exact text. A reworded one loses the further fields of its
  // predecessor.
  const points = wish.map(point => ({ ...known.get(point.text), ...point }));
  return { ...plan, selling_points: usableCopy(product.preparation, 'selling_points', points) };
}

function isPoint(point: unknown): point is SellingPoint {
  return (
    isRecord(point) &&
    Object.keys(point).every(key => POINT_FIELDS.includes(key)) &&
    typeof point.text === 'string' &&
    Array.isArray(point.fact_ids)
  );
}
