/*
 * Carries out an instruction about a product's plan. It reads the jobs, lets `meantProduct` choose
 * one, opens that product and has its plan generated from the text. What came of it is then read
 * from the product's state and returned with the page to show. Problems on the way are thrown as
 * errors with a text for the seller.
 */
import type { PlanPage } from '../../contract/pages.ts';
import type { PlanScope } from '../../contract/product-plan.ts';
import { invokeInBackground } from '../kit/command.ts';
import { readStored, SELECTED_PLAN, writeStored } from '../kit/storage.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';
import { fireWindowEvent } from '../kit/window-events.ts';
import { generatePlan, PLAN_PLACE } from '../plan/generate-plan.ts';
import { productInstructionScope } from '../plan/instruction-scope.ts';
import { openProduct } from '../plan/open-product/open-products.ts';
import { untilLeft } from '../plan/open-product/until-left.ts';
import { productName } from '../plan/product-picker.tsx';
import type { AssistantOutcome } from './assistant.ts';
import { meantProduct } from './meant-product.ts';

/**
 * A scope without an entry, such as `full`, leads to `plan-basic`. Title and SKU texts share a
 * page.
 */
const PAGES: Partial<Record<PlanScope, PlanPage>> = {
  title: 'plan-copy',
  sku_copy: 'plan-copy',
  images: 'plan-images',
};

/** Where the seller sees the part of a plan that an instruction is about. */
export function planPageOf(text: string): PlanPage {
  return PAGES[productInstructionScope(text)] ?? 'plan-basic';
}

/** Has the part of a product's plan made anew that the instruction is about. Fails when nothing was made. */
export async function instructProduct(text: string): Promise<AssistantOutcome> {
  const jobs = await invokeInBackground('sop.list', { rows: true }, READ_LIMIT);
  // Jobs without a preparation are left out before the choice, so they neither match a name nor
  // count when there is only one product.
  const products = jobs.filter(({ preparation }) => preparation);
  const meant = meantProduct(text, products, readStored(SELECTED_PLAN));
  const name = productName(meant);
  const product = openProduct(meant.id);
  // `state()` is looked at after this read. If there is still no job, the read's failure becomes
  // the error.
  await product.read();
  const { job, work, readFailure } = product.state();
  if (!job) throw new Error(readFailure);
  if (work) throw new Error(`“${name}”${work.label}。请等它结束，再说一次。`);
  // Stored only after the checks, so an instruction refused because of running work leaves the
  // selection alone. From here on, “本款” in the next instruction means this product.
  writeStored(SELECTED_PLAN, meant.id);
  // Without it, the product is only missing among the records.
  invokeInBackground('agent.records', { action: 'reference', id: meant.id, name }).catch(() => {});
  fireWindowEvent('plan-list-changed');

  // Carries the result out of the callback. It stays false when `generatePlan` returns nothing or
  // hasn't ended by the time the wait is over.
  let isMade = false;
  await untilLeft(product, async () => {
    isMade = Boolean(await generatePlan(product, text));
  });
  fireWindowEvent('plan-list-changed');
  const outcome = product.state().outcomes[PLAN_PLACE];
  // Even a warning is thrown here. Without an outcome, `isMade` decides between success and “still
  // being worked on”.
  if (outcome && outcome.kind !== 'success') throw new Error(outcome.text);
  const plan = { id: meant.id, page: planPageOf(text) };
  if (outcome) return { ...outcome, plan };
  return isMade
    ? { kind: 'success', text: `已按你的要求更新“${name}”的方案。`, plan }
    : { kind: 'warning', text: `“${name}”还在处理，结果出来后会显示在“商品方案”里。`, plan };
}
