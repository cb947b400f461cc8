import { categoryNames } from '../../../../contract/listings/drafts.ts';
import type { CategoryCandidate } from '../../../../contract/products/category-and-benchmark.ts';
import { categoryPatch } from '../../../builder/attributes/index.ts';
import type { FormPatch } from '../../../builder/draft-editor/index.ts';
import { same } from '../../../kit/merge-changes.ts';
import type { OpenProduct, PlannedJob } from '../../open-product/index.ts';
import { fillFromFacts } from './attributes-from-facts.ts';

/** Where the page shows why no category was proposed. */
export const CATEGORY_PLACE = 'basic.category';

/** A model that doesn't answer keeps nobody from choosing the category. Its answer is shown when it comes after all. */
const PROPOSAL_LIMIT = {
  limitMs: 30_000,
  unanswered: '还没有答复，来了会自动显示；也可以自己选，或再推荐一次',
};

/** The categories that were proposed for the product. */
export function proposedCategories({ preparation }: PlannedJob): CategoryCandidate[] {
  return preparation.product_classification?.candidates ?? [];
}

/** The first proposal, when the product's name says it itself and no other one ends alike. */
export function categoryInName(job: PlannedJob): string[] | undefined {
  const [first, ...others] = proposedCategories(job).map(({ path }) => path);
  const kind = first?.at(-1)?.trim();
  if (first?.length !== 3 || !kind || !job.preparation.name?.includes(kind)) return undefined;
  return others.some(path => path.at(-1)?.trim() === kind && !same(path, first)) ? undefined : first;
}

/** The attributes follow the category. */
export function chooseCategory(product: OpenProduct, change: FormPatch): void {
  product.editForm(change);
  void fillFromFacts(product);
}

/**
 * Has the product's category proposed, which is paid for. The one that its name says is chosen, unless the seller has been
 * quicker.
 */
export async function proposeCategory(product: OpenProduct): Promise<void> {
  await product.act(
    'sop.preparation_product_classification_recommend',
    {},
    { place: CATEGORY_PLACE, work: '正在找商品类目', limit: PROPOSAL_LIMIT },
  );
  const { job } = product.state();
  const path = job && hasNoCategory(job) && categoryInName(job);
  if (path) product.editForm(categoryPatch(path));
  await fillFromFacts(product);
}

export function hasNoCategory({ form }: PlannedJob): boolean {
  return categoryNames(form).every(name => !name);
}
