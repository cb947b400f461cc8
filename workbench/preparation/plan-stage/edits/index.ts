/*
 * Applies the seller's corrections to the plan under review and stores them as one new revision.
 * Each field of the request is looked up in a table of edits, and the edits run as a chain in
 * which each gets the plan that the one before returned. Only when all have succeeded are changed
 * texts adopted, edited images given new dependency data, and the revision stored. A refusal
 * within the chain therefore leaves the stored plan as it was.
 */
import { isDeepStrictEqual } from 'node:util';
import type { ContentBundle, StyleReferences } from '../../../../contract/images/planned-image.ts';
import { asList, isRecord } from '../../../../contract/payload.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import { edit, rebindStyles } from '../../../../images/design/sop-image-content-v2/index.ts';
import { createRegistry, storeIds } from '../../../../images/local/sop-store-style.ts';
import { imageData, type PlannedProduct } from '../../../../images/plans/planned-product.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { capture } from '../../../plan/p6-product-plan-dependencies.ts';
import { ruleHits } from '../../../plan/sop-product-plan/index.ts';
import { adoptText } from '../../adopted-texts.ts';
import { plannedProduct } from '../../planned-images.ts';
import type { ActionStep, Services } from '../../work.ts';
import { changePlan, type RevisedRecord, shownPlan, storeRevision } from '../revise.ts';
import { fitTexts, settledRows } from '../sku-texts.ts';
import { editDetailPlan } from './detail-images.ts';
import { editCopies, editRecipes } from './image-edits.ts';
import { editPoints, editTitle } from './title-and-selling-points.ts';

/** Changes a part of a plan as the seller wishes. The product is the one that the plan is for. */
type Edit = (plan: ProductPlan, wish: unknown, product: PlannedProduct, services: Services) => ProductPlan;

/** What the seller can change, in the order in which the changes are made. Later ones rest on earlier ones. */
const EDITS: Record<string, Edit> = {
  style_references: (plan, references, { sources }) => ({
    ...plan,
    ...rebindStyles(plan as ContentBundle, references as StyleReferences, sources),
  }),
  style_profiles: bindStoreStyles,
  direction(plan, direction): ProductPlan {
    if (typeof direction !== 'string') throw refuse('制作方向必须是文字');
    return { ...plan, direction };
  },
  title: editTitle,
  selling_points: editPoints,
  image_copies: editCopies,
  image_recipes: editRecipes,
  detail_plan: editDetailPlan,
  // An entry that is no record is passed on as an empty one, so `edit` can refuse it by its own
  // rules instead of failing on null.
  image_content_v2(plan, wish, product) {
    const replacements = asList(isRecord(wish) && wish.replacements);
    return editContent(
      plan,
      { replacements: replacements.map(entry => (isRecord(entry) ? entry : {})) },
      product,
    );
  },
  image_order: (plan, order, product) => editContent(plan, { image_order: asList(order) }, product),
};

/** These change images. */
const IMAGE_EDITS = [
  'style_references',
  'image_copies',
  'image_recipes',
  'detail_plan',
  'image_content_v2',
  'image_order',
];
/**
 * These fields identify what the request is about. They aren't wishes, and without this list they
 * would be refused as unsupported.
 */
const REVISIONS = ['id', 'revision', 'preparation_revision', 'plan_revision'];

/** The seller corrects the texts and the images of the plan under review. */
export const setCopy: ActionStep<'plan_copy_set'> = async (work, services) => {
  const { job, draft, body } = work;
  const { preparation } = job;
  if (preparation.operation_plan?.state !== '待审核方案') throw refuse('当前没有待审核经营方案');
  const { proposed, rule_words, image_draft } = shownPlan(work);
  const wishes = Object.keys(body).filter(key => !REVISIONS.includes(key));
  // Only the table's own keys count. A plain lookup would also find inherited names such as
  // toString.
  if (!wishes.every(key => Object.hasOwn(EDITS, key))) throw refuse('文案修改包含不支持的字段');
  if (wishes.length === 0) throw refuse('没有要修改的内容');
  // Store styles aren't among the image edits, so they can be changed even when the images have a
  // plan of their own.
  const changesImages = wishes.some(key => IMAGE_EDITS.includes(key));
  // The plan takes its images from there, so a change made here would be lost.
  if (changesImages && image_draft?.image_plan_id) throw refuse('这些图片在图片规划里修改，请到“商品图片”');

  // The order comes from the table, not from the request: a body with image_recipes before title
  // still has its title edited first.
  const edits = Object.entries(EDITS).filter(([key]) => wishes.includes(key));
  const edited = changePlan(work, (plan, product) =>
    edits.reduce((changed, [key, change]) => change(changed, body[key], product, services), plan),
  );
  // Adoption puts these texts into the draft.
  fitTexts(work, services, settledRows(work, edited));

  const { title = '', selling_points = [] } = edited;
  // Only texts named in the request are adopted, and in their edited form, not as they were typed.
  if (wishes.includes('title'))
    await adoptText(work, services, { skill: 'title', value: title, source: 'manual' });
  if (wishes.includes('selling_points'))
    await adoptText(work, services, { skill: 'selling_points', value: selling_points, source: 'manual' });
  // The product is built again here, so the dependencies are captured from the job and the draft
  // as they stand after the texts were adopted.
  const plan = changesImages ? withEditedImages(proposed, edited, plannedProduct(job, draft)) : edited;
  const changes: RevisedRecord = { proposed: plan, rule_hits: ruleHits(plan, rule_words) };
  return storeRevision(work, services, changes, {
    source: 'product_plan.copy_set',
    generated_by: 'operator',
  });
};

/** Images for several stores follow one style. Without any, they follow none. */
function bindStoreStyles(
  { style_profiles: _, ...plan }: ProductPlan,
  bindings: unknown,
  { form }: PlannedProduct,
  { root }: Services,
): ProductPlan {
  if (!Array.isArray(bindings)) throw refuse('店铺视觉风格绑定必须为数组');
  // The old bindings were already left out of `plan` above, so an empty list removes them.
  if (bindings.length === 0) return plan;
  return { ...plan, style_profiles: createRegistry({ root }).resolve(storeIds(form), bindings) };
}

function editContent(
  plan: ProductPlan,
  change: { replacements?: unknown; image_order?: unknown },
  product: PlannedProduct,
): ProductPlan {
  // The selling points come from the plan, which an earlier edit in the same request may have
  // changed.
  const { selling_points } = plan;
  const changes = change as Parameters<typeof edit>[1];
  return { ...plan, ...edit(plan as ContentBundle, changes, { ...imageData(product), selling_points }) };
}

/** What the seller has changed in an image doesn't make it outdated. */
function withEditedImages(before: ProductPlan, edited: ProductPlan, product: PlannedProduct): ProductPlan {
  const known = new Map(before.images?.map(image => [image.id, image]));
  // The old dependency data is taken off first, so that it can't be carried over into the new
  // capture.
  const fresh = edited.images?.map(
    ({ dependency_refs, dependency_digest, needs_refresh, ...image }) => image,
  );
  const captured = capture({ ...edited, images: fresh }, product).images;
  // An image equal to its earlier self keeps its data, including a mark that it needs a refresh.
  // If only sku-1 has a new text, main-1 stays as it was and sku-1 gets the captured version. New
  // images have no earlier self and get it too. Captured images are matched by index, so both
  // lists must have the same order.
  const images = edited.images?.map((image, index) =>
    isDeepStrictEqual(image, known.get(image.id)) ? image : (captured?.[index] ?? image),
  );
  return images ? { ...edited, images } : edited;
}
