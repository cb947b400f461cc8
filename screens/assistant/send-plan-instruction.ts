import { createElement, Fragment } from 'react';
import { TITLE_LENGTH } from '../../contract/limits.ts';
import type { PlanPage } from '../../contract/pages.ts';
import type { JobView } from '../../contract/products/listing-jobs.ts';
import type { PlanScope } from '../../contract/products/plan.ts';
import { IMAGES_FOLLOW_PLAN } from '../../contract/recognized-messages.ts';
import { ask } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { ModelPrice } from '../kit/page/index.ts';
import { readStored, SELECTED_PLAN, writeStored } from '../kit/storage.ts';
import { fireWindowEvent } from '../kit/window-events.ts';
import { generatePlan, PLAN_PLACE } from '../plan/generate-plan.ts';
import type { OpenProduct, Outcome } from '../plan/open-product/index.ts';
import { openProduct } from '../plan/open-product/open-products.ts';
import { untilLeft } from '../plan/open-product/until-left.ts';
import { shownPlan } from '../plan/plan-editor/shown-plan.ts';
import { productName } from '../plan/products.ts';
import { closedReason } from '../plan/sections/closed-reason.ts';
import { placeOf, saveText } from '../plan/sections/texts/propose-and-save-texts.ts';
import { givenTitle } from './meant-part.ts';
import { meantProduct } from './meant-product.ts';

export interface PlanOutcome extends Outcome {
  /** Where the seller finds what it speaks of. Without an id, it is the product whose plan is open. */
  plan?: { id?: string; page: PlanPage };
}

/** What the seller calls the parts of a plan, and where they see them. */
const PARTS: Record<PlanScope, { name: string; page: PlanPage }> = {
  title: { name: '标题', page: 'plan-copy' },
  sku_copy: { name: 'SKU文案', page: 'plan-copy' },
  spec_names: { name: '规格名称', page: 'plan-copy' },
  images: { name: '图片规划', page: 'plan-images' },
  full: { name: '商品方案', page: 'plan-basic' },
};

/** Where the seller sees the part of a plan that an instruction is about. */
export function planPageOf(scope: PlanScope): PlanPage {
  return PARTS[scope].page;
}

/**
 * Has this part of a product's plan made anew, once the seller has agreed: a sentence can be misread, and a model is paid. Null
 * when they haven't. A title that they give is only saved. Fails when nothing has changed.
 */
export async function sendPlanInstruction(
  text: string,
  scope: PlanScope,
  products: readonly JobView[],
  tellWork: (work: string) => void,
): Promise<PlanOutcome | null> {
  const meant = meantProduct(text, products, readStored(SELECTED_PLAN));
  const name = productName(meant);
  const product = openProduct(meant.id);
  await product.read();
  const { job, work, readFailure } = product.state();
  if (!job) throw new Error(readFailure);
  if (work) throw new Error(`“${name}”${work.label}。请等它结束，再说一次。`);
  const closed = closedReason(product.state());
  if (closed) throw new Error(closed);
  const given = givenTitle(text);
  if (given) return saveTitle(product, name, given);

  // One that was made for another way to follow the reference product can only be made anew as a whole.
  const isWhole = !shownPlan(job).plan;
  if (!isWhole && scope === 'images' && job.preparation.operation_plan?.image_draft)
    throw new Error(IMAGES_FOLLOW_PLAN);
  const { name: part } = PARTS[isWhole ? 'full' : scope];
  const verb = isWhole ? '生成' : '更新';
  const agreed = await ask({
    title: `${verb}“${name}”的${part}`,
    content: '约 2 分钟，采用方案后才生效。',
    note: createElement(Fragment, null, createElement(ModelPrice), '。'),
    okText: `开始${verb}`,
    cancelText: '返回',
    leadsAway: true,
  });
  if (!agreed) return null;
  tellWork(`正在${verb}“${name}”的${part}，约 2 分钟。可以先去其他页面，不会中断。`);
  makeCurrent(meant.id, name);

  let isMade = false;
  await untilLeft(product, async () => {
    isMade = Boolean(await generatePlan(product, text, scope));
  });
  fireWindowEvent('plan-list-changed');
  const { job: planned, outcomes } = product.state();
  // With a first plan, the category is still being looked for.
  if (isWhole && planned && shownPlan(planned).plan) isMade = true;
  const outcome = outcomes[PLAN_PLACE];
  if (outcome && outcome.kind !== 'success') throw new Error(outcome.text);
  const plan = { id: meant.id, page: planPageOf(scope) };
  // The seller sees at once whether it is what they have asked for.
  const title = !isWhole && scope === 'title' && planned && shownPlan(planned).plan?.title;
  if (outcome) return { ...outcome, plan };
  const madeAt = (product: typeof planned) => product?.preparation.operation_plan?.created_at;
  // The same request again gets the same plan.
  if (isMade && !isWhole && madeAt(planned) === madeAt(job))
    return {
      kind: 'warning',
      text: `“${name}”的${part}没有变化：这句话已经处理过。想要别的结果，请写得更具体。`,
      plan,
    };
  return isMade
    ? {
        kind: 'success',
        text: `已${verb}“${name}”的${part}${title ? `：“${title}”` : ''}，采用方案后生效。`,
        plan,
      }
    : { kind: 'warning', text: `“${name}”还在处理，结果出来后会显示在“商品方案”里。`, plan };
}

/** What the seller does next is about the same product. */
function makeCurrent(id: string, name: string): void {
  writeStored(SELECTED_PLAN, id);
  // Without it, the product is only missing among the records.
  invokeInBackground('agent.records', { action: 'reference', id, name }).catch(() => {});
  fireWindowEvent('plan-list-changed');
}

async function saveTitle(product: OpenProduct, name: string, title: string): Promise<PlanOutcome> {
  makeCurrent(product.id, name);
  const { length } = [...title];
  if (length !== TITLE_LENGTH)
    throw new Error(
      `标题没有改动：要正好 ${TITLE_LENGTH} 个字，你写了 ${length} 个。请补齐后再发送，或者在“商品文案”里输入。`,
    );
  await saveText(product, 'title', title);
  const outcome = product.state().outcomes[placeOf('title')];
  if (outcome) throw new Error(outcome.text);
  const plan = { id: product.id, page: planPageOf('title') };
  return { kind: 'success', text: `“${name}”的标题已改为“${title}”。`, plan };
}
