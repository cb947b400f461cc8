import type { PayloadOf } from '../../contract/commands/index.ts';
import type { AcceptanceTexts } from '../../contract/images/decisions.ts';
import { isFilled } from '../../contract/payload.ts';
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Connector } from './connector-options.ts';
import { validateFrozenPlan } from './incomplete-plan.ts';
import type { ConnectorPlan, ConnectorSlot } from './plan-fields.ts';
import { numbersOf } from './problem-texts.ts';
import { actOn, findOrder, readJob } from './product-order.ts';
import { receiptFor, receiptId } from './receipt.ts';
import { requireImage } from './restore-lost-image.ts';
import { hasWhollyPassed } from './reviews/set-review.ts';
import { checkExecutionPreconditions } from './unchanged-since-order.ts';

export type Acceptance = PayloadOf<'sop.image_accept'>;

const LOOKED_AT = '每张图片和整套图片都通过了检查，商家看过后验收';

/**
 * Puts the images that the seller has accepted into the listing. It is noted before the product gets them, so that a lost answer
 * is found again. When the product refuses them, the plan stays as it was.
 */
export async function acceptImages(wish: Acceptance, connector: Connector): Promise<ProductView> {
  const { plans } = connector;
  const plan = await noteDelivery(plans.read(wish.plan_id), connector);
  if (plan.state === 'accepted') return readProduct(connector, plan);
  if (plan.state !== 'ready' || wish.visual_confirmed !== true)
    throw refuse('请核对所有实际图片、文案与SKU对应关系，并确认使用');
  const texts = textsOf(wish, plan);
  const { request } = await checkExecutionPreconditions(connector, plan);
  validateFrozenPlan(plan, request.input);
  const changed: ConnectorSlot[] = [];
  for (const slot of plan.slots) if (await requireImage(plan, slot, request, connector)) changed.push(slot);
  const checked = plans.read(plan.id);
  const lost = changed.length > 0 ? `第 ${numbersOf(changed, plan.slots)} 张图片的文件被改动或删除过，` : '';
  // After an update of the program, an image can come out a little different, or checks ask for more.
  if (!hasWhollyPassed(checked)) {
    const error = `${lost}现在的图片还没有检查。请继续检查`;
    await plans.change(plan.id, { state: 'paused', error });
    throw refuse(error);
  }
  // Whoever has edited a file would expect that one in the listing.
  if (lost) throw refuse(`${lost}已换回通过检查的图片。请看过后再验收`);

  const receipt = await receiptFor(checked, request, texts);
  await plans.change(plan.id, { receipt: { id: receiptId(plan), at: new Date().toISOString() } });
  try {
    const product = await actOn(connector, plan.job_id, 'receipt', receipt);
    await plans.change(plan.id, { state: 'accepted', error: undefined });
    return product as ProductView;
  } catch (error) {
    const { state } = await noteDelivery(plans.read(plan.id), connector).catch(() => plan);
    if (state === 'accepted') return readProduct(connector, plan);
    throw error;
  }
}

/** Finds out whether the product has the images, when the answer to their delivery was lost. */
export async function noteDelivery(plan: ConnectorPlan, connector: Connector): Promise<ConnectorPlan> {
  const { plans } = connector;
  if (plan.state === 'accepted' || !plan.receipt) return plan;
  // Reading the product finishes a delivery that was interrupted.
  const { job, request } = (await findOrder(connector, plan)) ?? {};
  if (request?.state === 'completed' && request.receipt_id === plan.receipt.id)
    return plans.change(plan.id, { state: 'accepted', error: undefined });
  return job?.preparation?.pending_receipt ? plan : plans.change(plan.id, { receipt: undefined });
}

async function readProduct(connector: Connector, { job_id }: ConnectorPlan): Promise<ProductView> {
  return (await readJob(connector, job_id)) as ProductView;
}

/** Designed images were made and checked in a known way. Of all others, the seller says how they were. */
function textsOf(wish: Acceptance, { v2, model_info }: ConnectorPlan): AcceptanceTexts {
  if (v2)
    return {
      evidence: LOOKED_AT,
      ai_label_evidence: `系统记录模型来源：${model_info.model_name}，平台要求时请标明由AI生成`,
    };
  const { evidence, ai_label_evidence } = wish;
  if (!isFilled(evidence)) throw refuse('请填写你核对了什么，再验收图片', 400);
  if (!isFilled(ai_label_evidence)) throw refuse('请填写图片的AI标识情况，再验收图片', 400);
  return { evidence: evidence.trim(), ai_label_evidence: ai_label_evidence.trim() };
}
