import type { PlanScope } from '../../contract/products/plan.ts';
import { repeatedSkus } from '../../contract/readiness/skus.ts';
import { NAMES_WITHOUT_STORE } from '../../contract/skus/spec-names.ts';
import type { OpenProduct, PlannedJob } from './open-product/index.ts';
import { shownPlan } from './plan-editor/shown-plan.ts';
import { productInstructionScope, withoutNames } from './rewrite-scope.ts';
import { fillFromFacts } from './sections/basic/attributes-from-facts.ts';
import { hasNoCategory, proposeCategory } from './sections/basic/category.ts';

/** What the seller wants of a plan when they don't say anything else. */
export const PLAN_INSTRUCTION = '根据已确认商品事实生成本款可上架商品方案';

/** Where the page shows how the last step has ended that brings a plan nearer to the stores. */
export const PLAN_PLACE = 'plan';

const INTERRUPTED = { kind: 'warning', text: '生成中断了。商品资料都在，可以重新生成。' } as const;

export const GENERATE = '生成商品方案';

/** The images of a product can be planned before anything else is. */
export function hasPlan({ preparation }: PlannedJob): boolean {
  const { adopted, proposed } = preparation.operation_plan ?? {};
  return Boolean(adopted ?? proposed);
}

/**
 * Has a plan proposed, or the part of it anew that the seller's wish is about. With its first plan, a product also gets what
 * its pages would otherwise ask for. `agreed` is the part that the seller was asked about.
 */
export async function generatePlan(product: OpenProduct, wish = '', agreed?: PlanScope) {
  const { job } = product.state();
  const isFirst = job !== null && !hasPlan(job);
  if (isFirst) nameSpecs(product);
  const planned = await product.act(
    'sop.preparation_plan_generate',
    {
      content: wish.trim() ? wish : PLAN_INSTRUCTION,
      scope: job && shownPlan(job).plan ? (agreed ?? scopeIn(job, wish)) : 'full',
      unified_image_system: true,
      // The texts of the first plan fill the draft.
      ...(isFirst && { product_plan_mode: true, image_content_version: 2 }),
    },
    {
      place: PLAN_PLACE,
      work: '正在生成商品方案',
      // The wish can come from elsewhere. Then what the seller has typed for the plan stays.
      saves: wish === (product.state().unsaved.instruction ?? '') ? ['instruction'] : [],
    },
  );
  if (!isFirst) return planned;
  const { job: read, outcomes } = product.state();
  const isThere = read !== null && hasPlan(read);
  // After an interruption, the product was read again. A model is never paid twice for the same plan.
  if (outcomes[PLAN_PLACE]?.kind === 'warning') product.tell(PLAN_PLACE, isThere ? null : INTERRUPTED);
  if (isThere) await findCategory(product);
  return planned;
}

function scopeIn({ preparation }: PlannedJob, wish: string): PlanScope {
  return productInstructionScope(withoutNames(wish, [preparation.name ?? '']));
}

/** The SKUs of a template have a size and a pack. With names for them, their texts can be changed before there is a store. */
function nameSpecs(product: OpenProduct): void {
  product.editForm(({ skus = [], ...named }) => {
    const isNamed = Boolean(named.spec1 || named.spec2);
    const isFromTemplate = skus.length > 0 && skus.every(sku => sku.source_template_row && sku.value1);
    // No plan is made for specs with names and equal texts.
    if (isNamed || !isFromTemplate || repeatedSkus(skus).length > 0) return {};
    const [spec1, spec2] = NAMES_WITHOUT_STORE;
    return { spec1, ...(skus.some(({ value2 }) => value2) && { spec2 }) };
  });
}

/** Asks once. When no answer comes, the page of the product's basics offers to ask again. */
async function findCategory(product: OpenProduct): Promise<void> {
  const { job } = product.state();
  if (job && hasNoCategory(job) && !job.preparation.product_classification) await proposeCategory(product);
  else await fillFromFacts(product);
}
