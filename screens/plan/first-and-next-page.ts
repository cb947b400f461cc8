import { categoryNames } from '../../contract/listings/drafts.ts';
import type { PlanPage } from '../../contract/pages.ts';
import { readCategoryRules } from './category-rules.ts';
import type { PlannedJob } from './open-product/index.ts';
import { openProduct } from './open-product/open-products.ts';
import type { PlanSection } from './steps-before-adoption.ts';
import { planSections } from './steps-before-adoption.ts';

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

/** The next section after this one that isn't finished, else another one in which something is missing. */
export function nextSection(sections: PlanSection[], page: PlanPage): Pick<PlanSection, 'page' | 'label'> {
  const place = sections.findIndex(section => section.page === page);
  const open =
    sections.slice(place + 1).find(({ stage }) => stage !== '已完成') ??
    sections.find(({ page: other, step }) => step && other !== page);
  return open ?? { page: 'plan-check', label: '核对与采用' };
}

/** Where the seller begins with a new plan: with what is missing, else where all of it stands. */
export function firstPage(job: PlannedJob): PlanPage {
  const open = planSections(job).find(({ stage, later }) => stage !== '已完成' && !later);
  if (!open) return 'plan-check';
  // The main photo is chosen among the basics.
  return open.page === 'plan-images' ? 'plan-basic' : open.page;
}
