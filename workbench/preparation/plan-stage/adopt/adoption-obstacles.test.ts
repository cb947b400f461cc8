/*
 * Tries each kind of adoption on each fault that a product can have, and checks that it is refused
 * for that reason exactly where the table says so. KINDS brings a product to the point just before
 * an adoption and gives the usual request; FAULTS changes its record, its SKUs or that request. A
 * snapshot is written back before each attempt, so neither a fault nor an adoption that went
 * through reaches the next one. The second test covers the opposite case, in which texts must
 * still be adopted after the product has changed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Payload } from '../../../../contract/commands/index.ts';
import type { ImageSlot } from '../../../../contract/images/planned-image.ts';
import type { DraftSku } from '../../../../contract/listings/drafts.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import type { PreparationRecord } from '../../../../contract/products/preparation.ts';
import type { SkuRuleEvidence } from '../../../../contract/skus/spec-names.ts';
import { messageOf } from '../../../../platform/failure.ts';
import { BY_ITSELF } from '../test-hand-over.ts';
import { addChannel, openProposal } from '../test-plan.ts';

type Product = Awaited<ReturnType<typeof openProposal>>;
type Adopt = (body: Payload) => Promise<unknown>;

const AI = { ai_image_generation: true, image_profile_id: 'channel-1', image_types: ['main' as const] };
/**
 * Kinds that share this request differ in what was done before, or in the function that adopts.
 */
const WITHOUT_STORES = { product_plan_only: true, defer_production: true, execution_policy: AI };

/** What the seller has done before each kind of adoption, and the request for it. */
const KINDS: Record<string, (product: Product) => Promise<[adopt: Adopt, request: Payload]>> = {
  async images({ adoptImages, finishImages }) {
    await finishImages();
    return [adoptImages, WITHOUT_STORES];
  },
  // The plan is already adopted when the tested request comes, so this takes the path for adopted
  // plans, on which ordered images stay as they are.
  async again({ adopt }) {
    await adopt(WITHOUT_STORES);
    return [adopt, WITHOUT_STORES];
  },
  listing: async ({ adopt }) => [adopt, { ...WITHOUT_STORES, listing_draft: true }],
  // Here the images were adopted alone, and the request adds what was left out then, such as the
  // texts.
  async rest({ adopt, adoptImages, finishImages }) {
    await finishImages();
    await adoptImages(WITHOUT_STORES);
    return [adopt, WITHOUT_STORES];
  },
  'without stores': async ({ adopt }) => [adopt, WITHOUT_STORES],
  // The only kind that combines the policy for stores with the one for images. The next one sends
  // no policy at all.
  whole: async ({ adopt }) => [adopt, { defer_production: true, execution_policy: { ...BY_ITSELF, ...AI } }],
  'by hand': async ({ adopt }) => [adopt, { defer_production: true }],
};

/** What is wrong with a product, and which kinds of adoption refuse it for that reason. */
const FAULTS: [
  reason: RegExp,
  kinds: string,
  fault: { record?(record: PreparationRecord): PreparationRecord; skus?: Payload[]; request?: Payload },
][] = [
  [/还没有SKU/, 'images, again, listing, rest, without stores, whole, by hand', { skus: [] }],
  [
    /图片计划已过期/,
    'images, again, rest, without stores, whole, by hand',
    { record: withImages(image => ({ ...image, dependency_digest: 'earlier' })) },
  ],
  [
    /店铺风格/,
    'images, listing, without stores, whole, by hand',
    { record: withPlan(() => ({ style_profiles: [{ store_id: 'gone' }] as never })) },
  ],
  [/图片规划刚刚有改动/, 'images', { record: withPlan(() => ({ image_draft_version_id: 'earlier' })) }],
  [/还没有选择商品图片从哪里来/, 'images, again, without stores', { request: { execution_policy: null } }],
  [
    /商品文案还没有完成/,
    'listing, rest, without stores',
    { record: ({ copy_skills }) => ({ copy_skills: { ...copy_skills, title: {} } }) },
  ],
  [
    /规格名称重复/,
    'listing, rest, without stores, whole, by hand',
    {
      record: withPlan(plan => withNames(plan, ['颜色', '颜色'])),
    },
  ],
  [
    /平台规格类型已过期/,
    'listing, without stores, whole, by hand',
    {
      record: withPlan(plan => withNames(plan, ['款式', '尺寸'], { expires_at: 1 })),
    },
  ],
  [/SKU facts changed/, 'whole, by hand', { skus: [{ price: 99 }, { price: 99 }] }],
  [
    /违禁词没有确认/,
    'listing, rest, without stores, whole, by hand',
    { record: withImages(({ dependency_digest: _, ...image }) => ({ ...image, copy: '国家级' })) },
  ],
  [/还没有读取平台的类目规则/, 'whole, by hand', { record: () => ({ category_rules: null }) }],
];

test('no kind of adoption freezes what would be paid or published in vain', async t => {
  await Promise.all(
    Object.entries(KINDS).map(async ([kind, open]) => {
      // Each kind has a product of its own, since they run side by side and overwrite the record
      // again and again.
      const product = await openProposal(t);
      const { root, id, act, service, invoke, builder_id, fill } = product;
      addChannel(root);
      // Without the category rules, the kinds with stores would be refused from the start, as the
      // last fault shows.
      await act('category_rules');
      // Comes before the snapshot, which therefore holds the finished images or the earlier
      // adoption that the kind needs.
      const [adopt, usual] = await open(product);
      // A copy, so that later changes to the job can't reach the state that each round starts
      // from.
      const { preparation = {} } = structuredClone(service.get(id));
      const { form } = await invoke('builder.get', { id: builder_id });
      for (const [reason, kinds, { record, skus, request }] of FAULTS) {
        // Lays the fault over the SKUs by position: two entries with price 99 change only the
        // prices of the first two, and an empty list removes all SKUs. Without an entry, the form
        // keeps its own.
        const changed = skus?.map((sku, index) => ({ ...form.skus?.[index], ...sku }) as DraftSku);
        await fill(
          { ...form, ...(changed && { skus: changed }) },
          { ...preparation, ...record?.(preparation) },
        );
        // Success and refusal both become a text, so one check serves for both. The text for
        // success matches none of the reasons.
        const answer = await adopt({ ...usual, ...request }).then(() => '已采用', messageOf);
        // Works in both directions: a kind that is listed must be refused for this reason, and one
        // that isn't may be refused for another, but not for this. The names are split because
        // they are compared whole.
        assert.equal(reason.test(answer), kinds.split(', ').includes(kind), `${kind}: ${reason} ${answer}`);
      }
      // The same product without a fault must be adopted. Otherwise, the refusals could come from
      // a product that was never fit for it.
      await fill(form, preparation);
      await adopt(usual);
    }),
  );
});

test('the texts of a plan whose images came first are adopted, also when the product has changed since', async t => {
  const sku_copy = ['白色', '蓝色'].map((colour, index) => {
    return { id: `s${index + 1}`, value1: `${colour} 塑料`, value2: '大号', fact_ids: [] };
  });
  const { root, act, adopt, adoptImages, finishImages, fill, read, store } = await openProposal(t, {
    sku_copy,
  });
  addChannel(root);
  // The draft had it before there was a plan.
  await fill({ title: '旧标题' }, { listed_texts: undefined });
  await finishImages();
  await adoptImages(WITHOUT_STORES);
  const { preparation } = await read();
  // In the table, this change has the remaining adoption refused as outdated. Here, the image
  // workbench is created again before the texts are adopted, and they go through.
  await store(withImages(image => ({ ...image, dependency_digest: 'earlier' }))(preparation));
  await act('image_workbench', { operation: 'create' });
  const { form } = await adopt(WITHOUT_STORES);
  // The expected title was read before the change, and must have replaced the old one in the
  // draft.
  assert.equal(form?.title, preparation.copy_skills?.title?.adopted?.value);
});

/** Changes the plan that would be adopted. */
function withPlan(change: (plan: ProductPlan) => ProductPlan) {
  return ({ operation_plan: plan = {} }: PreparationRecord): PreparationRecord => {
    // Changes both plans, as it depends on the kind which of them is adopted. One that doesn't
    // exist stays undefined.
    const [proposed, adopted] = [plan.proposed, plan.adopted].map(one => one && { ...one, ...change(one) });
    return { operation_plan: { ...plan, proposed, adopted } };
  };
}

function withImages(change: (image: ImageSlot) => ImageSlot) {
  return withPlan(({ images }) => (images ? { images: images.map(change) } : {}));
}

function withNames(
  { sku_plan }: ProductPlan,
  names: string[],
  rules: Partial<SkuRuleEvidence> = {},
): ProductPlan {
  // A plan without SKUs stays as it is, since withPlan lays an empty change over it.
  if (!sku_plan) return {};
  // Names go to the dimensions by position, and one without a name gets an empty one. The name is
  // set in the decision, too, so that the two agree and only the intended fault is left.
  const dimensions = sku_plan.dimensions.map((dimension, index) => {
    const spec_name = names[index] ?? '';
    return { ...dimension, spec_name, decision: { ...dimension.decision, final_name: spec_name } };
  });
  // The rules are laid over the evidence: an expires_at of 1 lies long in the past, while the
  // other fields stay.
  return { sku_plan: { ...sku_plan, dimensions, rule_evidence: { ...sku_plan.rule_evidence, ...rules } } };
}
