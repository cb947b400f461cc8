/*
 * Tries out, on the product as it is, what an answer will later have to pass, so that a refusal
 * comes before a model is asked. Conditions on the product itself come first, then those of the
 * requested scope. Several helpers are called only for the errors they may throw, and their
 * results are dropped. A full plan needs no earlier one, while each narrower scope does.
 */
import { confirmedFacts } from '../../../../contract/products/confirmed-facts.ts';
import { IMAGES_FOLLOW_PLAN } from '../../../../contract/recognized-messages.ts';
import { adoptedTexts, skusOf } from '../../../../images/plans/planned-product.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { checkSellingPoints } from '../../../plan/sop-product-plan/index.ts';
import { plannedProduct } from '../../planned-images.ts';
import { currentMatrix } from '../../readiness.ts';
import { finalTitle } from '../../title-check.ts';
import type { Services, Work } from '../../work.ts';
import { isStarted } from '../new-product/finish-start.ts';
import { requireSkus, skuTextFault } from '../sku-texts.ts';
import { type GenerationRequest, specRules } from './generation-request.ts';
import { withTemplates } from './images-without-model.ts';
import { isCurrent } from './keep-sellers-texts.ts';
import { isDescribed, previousPlan, withSkuPlan } from './replaced-parts.ts';

/** Refuses what no answer could change, before anybody pays for one. */
export function checkProduct(work: Work, services: Services, request: GenerationRequest): void {
  const { job, draft } = work;
  const { preparation } = job;
  const { scope } = request;
  if (draft.state !== 'editing')
    throw refuse('商品记录已经创建，不能再换方案。要新的方案，请在“商品填写”里复制为新商品');
  // Other programs create products, too, and add a source table later.
  if (!isStarted(preparation) && !currentMatrix(preparation))
    throw refuse('这个商品没有可以用来写方案的资料，请点“录入新商品资料”重新录入');
  const previous = previousPlan(preparation);
  const images = preparation.operation_plan?.image_draft;
  const product = plannedProduct(job, draft);
  const rules = specRules(request, draft);

  const known = new Set(confirmedFacts(preparation.facts).map(({ id }) => id));
  if (scope === 'full') {
    const points = preparation.copy_skills?.selling_points;
    // Adopted points that are no longer current are left unchecked.
    if (isCurrent(preparation, points)) checkSellingPoints({ selling_points: points?.adopted?.value }, known);
    withSkuPlan({}, product, rules);
    // completePlan uses templates only when there is no image draft, so only then are they tried
    // here.
    if (!images) withTemplates({ images: [], selling_points: [] }, product, request);
    return;
  }
  if (!previous) throw refuse('当前商品还没有经营方案，请先生成本款方案');
  const { images: planned = [], sku_plan } = withSkuPlan(previous, product, rules);
  if (scope === 'images') {
    // New images need a plan with at least one described image, and they must not compete with a
    // draft on which the seller works.
    if (images || !planned.some(isDescribed)) throw refuse(IMAGES_FOLLOW_PLAN);
    const shown = new Set(planned.flatMap(({ sku_ids }) => sku_ids));
    const skus = skusOf(product);
    // Both halves are needed. With s1 and s2 shown, a third SKU fails on the size, 2 against 3. If
    // s3 has taken the place of s2, the sizes agree and only the lookup fails.
    if (shown.size !== skus.length || !skus.every(({ id }) => shown.has(id)))
      throw refuse('商品的SKU有增减，请重新生成整个方案');
    // The seller may have changed the texts since.
    const texts = { ...previous, ...adoptedTexts(preparation) };
    // Called for its check alone; the title it returns isn't used.
    finalTitle(texts.title);
    checkSellingPoints(texts, known);
  }
  if (scope === 'sku_copy') requireSkus(draft);
  // False for the other scopes, so they pass the next line without having their SKU texts
  // examined.
  const fault = scope === 'sku_copy' && skuTextFault(work, services);
  if (fault) throw refuse(`${fault}。请先修改规格，再生成SKU文案`);
  // A plan without any SKU plan is refused here, too.
  if (scope === 'spec_names' && !sku_plan?.rule_evidence.complete)
    throw refuse('平台规格类型还没有读全，请先点“读取平台规格类型”，再生成规格名称');
}
