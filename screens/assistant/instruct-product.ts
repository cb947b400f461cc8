import { invokeInBackground } from '../kit/command.ts';
import { readStored, SELECTED_PLAN, writeStored } from '../kit/storage.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';
import { fireWindowEvent } from '../kit/window-events.ts';
import { generatePlan, PLAN_PLACE } from '../plan/generate-plan.ts';
import type { Outcome } from '../plan/open-product/index.ts';
import { openProduct } from '../plan/open-product/open-products.ts';
import { untilLeft } from '../plan/open-product/until-left.ts';
import { productName } from '../plan/product-picker.tsx';
import { meantProduct } from './meant-product.ts';

/** Has the part of a product's plan made anew that the instruction is about. Fails when nothing has begun. */
export async function instructProduct(text: string): Promise<Outcome> {
  const jobs = await invokeInBackground('sop.list', { rows: true }, READ_LIMIT);
  const products = jobs.filter(({ preparation }) => preparation);
  const meant = meantProduct(text, products, readStored(SELECTED_PLAN));
  const name = productName(meant);
  const product = openProduct(meant.id);
  await product.read();
  const { job, work, readFailure } = product.state();
  if (!job) throw new Error(readFailure);
  if (work) throw new Error(`“${name}”${work.label}。请等它结束，再说一次。`);
  writeStored(SELECTED_PLAN, meant.id);
  fireWindowEvent('plan-list-changed');

  let isMade = false;
  await untilLeft(product, async () => {
    isMade = Boolean(await generatePlan(product, text));
  });
  fireWindowEvent('plan-list-changed');
  const { outcomes } = product.state();
  const text_ = `已按你的要求更新“${name}”的方案。`;
  if (isMade) return outcomes[PLAN_PLACE] ?? { kind: 'success', text: text_ };
  return (
    outcomes[PLAN_PLACE] ?? { kind: 'warning', text: `“${name}”还在处理，结果出来后会显示在“商品方案”里。` }
  );
}
