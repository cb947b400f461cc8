import { categoryNames, type DraftForm } from '../../../contract/listings/drafts.ts';
import { isFilled } from '../../../contract/payload.ts';
import { isOpenOrder } from '../../../contract/products/orders.ts';
import { keepsImages, type PlanCompletion, type PlanStage } from '../../../contract/products/plan.ts';
import type { ImageLayers, PreparationRecord } from '../../../contract/products/preparation.ts';
import { currentPlan, isAdopted } from '../../../images/plans/planned-product.ts';
import { blockingRuleHits } from './find-forbidden-words.ts';

/**
 * How far the parts of a product's plan are, and what the seller does next. `preparation` has its `copy_info`. A plan whose
 * images the seller adds by hand is as far as the draft's own images: `layers` counts those then.
 */
export function productPlanCompletion(
  preparation: PreparationRecord,
  form: DraftForm,
  layers: Partial<ImageLayers> = {},
): PlanCompletion {
  const basic = basicStage(preparation, form);
  const copy = copyStage(preparation);
  const image = imageStage(preparation, layers);
  const steps: [stage: PlanStage, step: string][] = [
    [basic, basicStep(preparation, form)],
    [copy, copyStep(preparation)],
    [image, imageStep(preparation)],
  ];
  const can_create_task = basic === '已完成' && copy === '已完成';
  return {
    basic,
    copy,
    image,
    can_create_task,
    can_complete: can_create_task && image === '已完成',
    blocking_items: steps.filter(([stage]) => stage !== '已完成').map(([, step]) => step),
  };
}

function basicStage(preparation: PreparationRecord, form: DraftForm): PlanStage {
  const hasName = isFilled(preparation.name);
  const hasSkus = Boolean(form.skus?.length);
  if (hasName && hasSkus && hasCategory(preparation, form)) return '已完成';
  return hasName || hasSkus ? '需要处理' : '未开始';
}

/** The seller may have adopted a category before the draft has got one. */
function hasCategory({ product_classification }: PreparationRecord, form: DraftForm): boolean {
  const { path = [] } = product_classification?.current_adopted_category ?? {};
  return categoryNames(form).every(isFilled) || (path.length > 0 && path.every(isFilled));
}

function basicStep({ name }: PreparationRecord, { skus }: DraftForm): string {
  return isFilled(name) && skus?.length ? '请选择完整的三级类目' : '请补齐商品名称和SKU基础信息';
}

function copyStage({ copy_info, copy_skills, operation_plan: plan = {} }: PreparationRecord): PlanStage {
  // Words on planned images are asked about when those are adopted: the listing may get its photos instead.
  const hits = blockingRuleHits(plan.rule_hits).filter(({ field }) => field !== 'images');
  const isAllowed = isAdopted(plan) || hits.length === 0;
  if (copy_info?.completed && isAllowed) return '已完成';
  return copy_skills || plan.proposed ? '需要处理' : '未开始';
}

function copyStep({ copy_info }: PreparationRecord): string {
  if (copy_info?.completed) return '请先改掉方案文案里的违禁词';
  const [item] = copy_info?.blocking_items ?? [];
  // The page of the texts says beside each of them what is wrong with it.
  return item?.user_action ?? '请先生成并采用商品文案';
}

function imageStage(preparation: PreparationRecord, { plan, output }: Partial<ImageLayers>): PlanStage {
  if (plan?.count && output?.state === 'accepted' && output.count === plan.count) return '已完成';
  // Some of the listing's own images are missing.
  if (plan?.count && keepsImages(currentPlan({ preparation }))) return '需要处理';
  const { operation_plan, requests = {} } = preparation;
  const order = requests[operation_plan?.image_request_id ?? ''];
  if (!order) return '未开始';
  // Nobody works on an order any more that has failed, or that was opened for the product as it was before.
  return isOpenOrder(order) && order.progress?.status !== 'failed' ? '处理中' : '需要处理';
}

function imageStep(preparation: PreparationRecord): string {
  return keepsImages(currentPlan({ preparation }))
    ? '请在商品填写页补齐主图、详情图和SKU图'
    : '图片尚未完成逐张验收';
}
