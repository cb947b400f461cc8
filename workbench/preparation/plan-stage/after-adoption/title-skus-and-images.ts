import type { Sent } from '../../../../contract/commands/on-products.ts';
import type { ProductionModule } from '../../../../contract/products/orders.ts';
import { keepsImages } from '../../../../contract/products/plan.ts';
import { productCode } from '../../../../contract/skus/codes.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { verifySkus } from '../../../plan/current-skus.ts';
import { skuFactsHash } from '../../../plan/plan-hashes.ts';
import { refusalOf } from '../../../plan/sop-product-plan/index.ts';
import { markConfirmed } from '../../confirm-product.ts';
import { claim, openRequest } from '../../orders/open-and-claim.ts';
import { answerTo, type Receipt } from '../../orders/results/answered-order.ts';
import { acceptReceipt } from '../../orders/results/index.ts';
import { holds, inputDigests } from '../../outdated-results.ts';
import type { ProductDraft, ProductJob } from '../../record.ts';
import { confirmSkus, produceSkus } from '../../skus/skus-from-table.ts';
import { nextStep, type Step, type Work } from '../../work.ts';

/** Counts as the seller's confirmation: they have adopted all that is made now. */
export const BY_ADOPTION = '沿用已采用经营方案';
const PRODUCER = 'adopted-product-plan';

/** Delivers the title and the SKUs of the adopted plan, and orders its images. What is in the draft already stays. */
export const makeModules: Step<void> = async (work, services) => {
  const { preparation } = work.job;
  if (work.draft.form.title !== preparation.operation_plan?.adopted?.title)
    throw refuse('标题已局部修改，请将当前版本纳入方案后继续');
  const make: Record<ProductionModule, Step> = {
    title: deliverTitle,
    skus: deliverSkus,
    images: openRequest,
  };
  // The source table may have other prices now, and images can show them.
  const order: ProductionModule[] = preparation.matrix
    ? ['title', 'skus', 'images']
    : ['title', 'images', 'skus'];
  for (const module of order) {
    if (module === 'images' && keepsImages(preparation.operation_plan?.adopted)) continue;
    const makeMissing: Step<void, Sent<'request'>> = async (next, services) => {
      if (isMade(next.job, next.draft, module)) return;
      markConfirmed(services, next.job, next.draft, BY_ADOPTION);
      await make[module](next, services);
    };
    await nextStep(work, services, makeMissing, { module });
  }
};

/** Whether the draft has a result of the module that was accepted for the product as it is now. */
export function isMade(job: ProductJob, draft: ProductDraft, module: ProductionModule): boolean {
  const digestOf = inputDigests(job, draft);
  return Object.values(job.preparation.requests).some(
    order => order.module === module && holds(order, draft, digestOf),
  );
}

const deliverTitle: Step = async (work, services) => {
  const { requests, operation_plan: plan } = work.job.preparation;
  const { id } = await openRequest(work, services);
  const order = requests[id];
  // A model may have been asked for other titles since. The adopted one counts.
  if (order?.state === 'claimed') {
    order.state = 'pending';
    order.producer = null;
  }
  const receipt: Receipt = {
    ...answerTo(await claim(work, { id }, PRODUCER)),
    receipt_id: `plan-title-${id}`,
    title: plan?.adopted?.title,
    facts_confirmed: true,
    evidence: `经营方案第${plan?.revision}版采用记录 ${plan?.adopted_at}`,
  };
  return nextStep(work, services, acceptReceipt, receipt);
};

const deliverSkus: Step = async (work, services) => {
  const { matrix, pricing } = work.job.preparation;
  if (matrix || pricing.mode !== 'direct') return produceSkus(work, services);
  requireAdoptedSkus(work);
  confirmTypedPrices(work);
  return confirmSkus(work, services);
};

/** The seller's own prices complete a template that had none for some SKUs. Nothing else confirms them. */
function confirmTypedPrices({ job, draft }: Work): void {
  if (!draft.form.skus.every(({ price }) => Number(price) > 0))
    throw refuse('还有SKU没有售价，请先填写，再继续');
  job.preparation.pricing.confirmed = true;
}

/** Nobody has adopted other prices. But after an adoption without stores, the seller still completes the SKUs. */
function requireAdoptedSkus({ job, draft }: Work): void {
  const { adopted, adopted_version: version } = job.preparation.operation_plan ?? {};
  if (!adopted || !version || version.product_plan_only) return;
  if (skuFactsHash(draft.form) !== version.builder_snapshot.sku_facts_hash)
    throw refuse('SKU的规格、价格或库存在采用方案后有改动，请先改回一致，或重新采用方案');
  // An adopted plan can't be updated.
  const product = { form: draft.form, item_code: productCode(draft) };
  if (refusalOf(() => verifySkus(adopted, product, { requireRule: true })))
    throw refuse('SKU或平台的规格类型在采用方案后有变化，请重新生成方案并采用');
}
