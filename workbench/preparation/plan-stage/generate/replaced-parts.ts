import { asList, isRecord } from '../../../../contract/payload.ts';
import type { PlanScope, ProductPlan } from '../../../../contract/products/plan.ts';
import type { PlanProposal } from '../../../../contract/products/plan-proposal.ts';
import type { SkuRuleOptions } from '../../../../contract/skus/spec-names.ts';
import { only } from '../../../../images/plans/fields.ts';
import { isAdopted, type PlannedProduct, skusOf } from '../../../../images/plans/planned-product.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { skuPartsOf, withCurrentSkus } from '../../../plan/current-skus.ts';
import { areKnown, build, setNames } from '../../../plan/sop-sku-plan.ts';
import type { Preparation } from '../../record.ts';
import { finalTitle } from '../../title-check.ts';

type Proposed = PlanProposal['plan'];

/** What becomes of the plan before when this part of it is proposed. */
export const PARTS: Record<
  PlanScope,
  (before: ProductPlan, proposed: Proposed, product: PlannedProduct, rules: SkuRuleOptions) => ProductPlan
> = {
  // What the seller has settled for the plan isn't a model's to propose.
  full: ({ execution_policy, style_profiles, sku_plan }, proposed): ProductPlan => ({
    ...proposed,
    title: finalTitle(proposed.title),
    // A model that was shown the images before may repeat what was noted about them.
    images: proposed.images?.map(({ dependency_refs, dependency_digest, needs_refresh, ...image }) => image),
    ...only({ execution_policy, style_profiles, sku_plan }, [
      'execution_policy',
      'style_profiles',
      'sku_plan',
    ]),
  }),
  title: (before, { title }): ProductPlan => ({ ...before, title: finalTitle(title) }),
  images: withOtherScenes,
  sku_copy: (before, { sku_copy }): ProductPlan => ({ ...before, sku_copy }),
  spec_names: withSpecNames,
};

/** The plan that the seller goes on from. */
export function previousPlan({ operation_plan, direction }: Preparation): ProductPlan | undefined {
  const { state, proposed, adopted } = operation_plan ?? {};
  if (state === '待审核方案' && proposed) return proposed;
  if (!adopted) return proposed;
  // A plan gets its photos when it is adopted.
  const { source_images, product_anchor_images, style_reference_images, ...plan } = adopted;
  return isAdopted(operation_plan) ? { ...plan, direction: direction || plan.direction } : plan;
}

/** What a proposal replaces. The seller may change it while a model is writing. */
export function replacedPart(preparation: Preparation, scope: PlanScope): Partial<ProductPlan> {
  return only(previousPlan(preparation) ?? {}, REPLACED[scope]);
}

const REPLACED: Record<PlanScope, (keyof ProductPlan)[]> = {
  full: ['direction', 'images'],
  title: ['title'],
  images: ['images'],
  sku_copy: ['sku_copy'],
  spec_names: ['sku_plan'],
};

/** Whether a model can describe an image anew. Templates draw the others from the product's data. */
export function isDescribed({ recipe, image_type }: NonNullable<ProductPlan['images']>[number]): boolean {
  return !recipe && !image_type;
}

/** The plan with the SKUs that the draft has. What the seller has decided about them stays, unless better rules are known. */
export function withSkuPlan(plan: ProductPlan, product: PlannedProduct, rules: SkuRuleOptions): ProductPlan {
  const { sku_plan } = plan;
  const isKept = sku_plan && (sku_plan.rule_evidence.complete || !areKnown(rules));
  const hasSkus = skusOf(product).length > 0;
  const current = withCurrentSkus({ ...plan, sku_plan: hasSkus && isKept ? sku_plan : undefined }, product);
  if (!hasSkus || isKept) return current;
  return { ...current, sku_plan: build(skuPartsOf(current, product), rules) };
}

function withOtherScenes(before: ProductPlan, { images }: Proposed): ProductPlan {
  const proposed = new Map(asList(images).map(image => [isRecord(image) ? image.id : undefined, image]));
  if (proposed.size === 0 || proposed.size < asList(images).length)
    throw refuse('局部图片方案为空或编号重复');
  const known = before.images ?? [];
  if (![...proposed.keys()].every(id => known.some(image => image.id === id)))
    throw refuse('生成的图片和方案里的对不上，请再生成一次');
  return {
    ...before,
    images: known.map(image => {
      const change = proposed.get(image.id);
      if (!change || !isDescribed(image)) return image;
      const { dependency_digest: _, ...kept } = image;
      return { ...kept, ...only(change as typeof image, ['scene', 'copy', 'fact_ids', 'reference_ids']) };
    }),
  };
}

function withSpecNames(
  before: ProductPlan,
  { spec_names }: Proposed,
  product: PlannedProduct,
  rules: SkuRuleOptions,
): ProductPlan {
  const { sku_plan } = withSkuPlan(before, product, rules);
  const { dimensions = [] } = sku_plan ?? {};
  const names = asList(spec_names).map(entry => (isRecord(entry) ? entry : {}));
  const isMatching =
    names.length === dimensions.length &&
    dimensions.every(
      ({ dimension }, index) =>
        names[index]?.dimension === dimension && typeof names[index]?.name === 'string',
    );
  if (!sku_plan || !isMatching) throw refuse('AI specification names do not match current dimensions');
  const chosen = names.map(({ name }) => name);
  return { ...before, sku_plan: setNames(sku_plan, chosen, 'ai') };
}
