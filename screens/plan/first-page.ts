import { categoryNames } from '../../contract/listings/drafts.ts';
import type { PlanPage } from '../../contract/pages.ts';
import { readCategoryRules } from './category-rules.ts';
import { openProduct } from './open-product/open-products.ts';
import { firstPage } from './plan-sections.ts';

/** Where the seller begins with a plan that was made while they did something else. */
export async function readFirstPage(id: string): Promise<PlanPage> {
  const product = openProduct(id);
  await product.read();
  const { job } = product.state();
  if (!job) return 'plan-basic';
  const categories = categoryNames(job.form);
  // Without an answer, the listing's own page asks for what is missing.
  if (categories.every(Boolean)) await readCategoryRules(id, categories).catch(() => {});
  return firstPage(job);
}
