/*
 * Checks where a seller is led before a plan is adopted, and which text says what is still
 * missing. Both tests build jobs with just the fields that the steps read, and compare them with
 * tables of expected results. The second test depends on its order: it first looks at a plan while
 * the category's rules are unknown, then reads them from a faked `listingApp` for the cases that
 * follow.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftForm, DraftSku } from '../../contract/listings/drafts.ts';
import type { PlanStage } from '../../contract/products/plan.ts';
import { readCategoryRules } from './category-rules.ts';
import { firstPage, nextSection } from './first-and-next-page.ts';
import type { PlannedJob } from './open-product/index.ts';
import { missingOn, planSections } from './steps-before-adoption.ts';

test('the next step skips what is finished, and waits for prices and photos on the page that has their fields', () => {
  // `blocking_items` needs one text for each unfinished part, in the order of the pages, because
  // `planSections` takes them off one by one.
  const job = (
    copy: PlanStage,
    sku: Partial<DraftSku>,
    photos: object[],
    execution_policy = {},
  ): PlannedJob =>
    ({
      external_request_id: 'product-entry-1',
      form: { skus: [{ id: 's1', value1: '', value2: '', ...sku }] },
      preparation: {
        attachments: photos,
        operation_plan: { state: '待审核方案', proposed: { execution_policy } },
        product_plan_completion: {
          basic: '已完成',
          copy,
          image: '未开始',
          blocking_items: [...(copy === '已完成' ? [] : ['请改标题']), '图片尚未完成逐张验收'],
        },
      },
    }) as never;
  const photo = { id: 'a', role: 'product_primary', dimensions: {}, sku_ids: ['s1'] };
  // Without a price, the next page is already 'plan-check'; it is the missing text that gives the
  // reason to stay. A value of 31 characters is too long for a SKU.
  const cases: [product: PlannedJob, next: string, missing?: string][] = [
    [job('已完成', { price: 9 }, [photo]), 'plan-check'],
    [job('需要处理', { price: 9 }, [photo]), 'plan-copy'],
    // From a template.
    [job('已完成', { price: 9, value1: '灰色🩶' }, [photo]), 'plan-copy'],
    [job('已完成', { price: 9, value2: '长'.repeat(31) }, [photo]), 'plan-copy'],
    [job('已完成', {}, [photo]), 'plan-check', '1 个SKU缺售价，请先填写'],
    [job('已完成', { price: 9 }, []), 'plan-images', '还没有主照片，请先选一张'],
    // The image of that SKU is made later.
    [
      job('已完成', { price: 9 }, [{ ...photo, sku_ids: ['s2'] }], { ai_image_generation: true }),
      'plan-images',
    ],
  ];
  for (const [product, next, missing] of cases) {
    const sections = planSections(product);
    assert.equal(nextSection(sections, 'plan-basic').page, next);
    assert.equal(missingOn(product, sections, 'plan-basic'), missing);
  }
  // From the images, back to the texts.
  assert.equal(
    nextSection(planSections(job('需要处理', { price: 9 }, [photo])), 'plan-images').page,
    'plan-copy',
  );
  // Unlike the next page, the first one goes back to 'plan-basic' when the price or the main photo
  // is missing, as in the fifth and sixth case.
  assert.deepEqual(
    cases.map(([product]) => firstPage(product)),
    ['plan-check', 'plan-copy', 'plan-copy', 'plan-copy', 'plan-basic', 'plan-basic', 'plan-check'],
  );
});

test('a plan lacks an attribute that its category demands, and SKUs that differ, until it is adopted', async () => {
  const mugs = { category1: '厨房用品', category2: '水具酒具', category3: '马克杯' };
  // Only 材质 is demanded, so no step ever names 风格.
  const fields = [{ name: '材质', required: true, options: [] }, { name: '风格' }];
  Object.assign(window, { listingApp: { invoke: async () => ({ fields, sources: [], warnings: [] }) } });
  const job = (form: DraftForm, state = '待审核方案'): PlannedJob =>
    ({
      id: 'p',
      form: { ...mugs, ...form },
      preparation: {
        operation_plan: { state, proposed: {} },
        product_plan_completion: { basic: '已完成', copy: '已完成', image: '已完成' },
      },
    }) as never;
  const stepsOf = (...shown: Parameters<typeof planSections>) =>
    planSections(...shown).map(({ step }) => step);
  // The step for the images is taken as it comes, since this test is about the other two.
  const photos = stepsOf(job({}))[2];
  // Nobody is kept while the category's rules aren't known.
  assert.deepEqual(stepsOf(job({})), [undefined, undefined, photos]);
  // From here on the rules are known, but only for this category path. The case with 玻璃杯 therefore
  // asks for nothing.
  await readCategoryRules('p', Object.values(mugs));
  const sku = { id: 's1', value1: '橙色', value2: '1个装', price: 9 } as DraftSku;
  // The two differ only in their id, so their labels are the same and they count as repeated.
  const skus = [sku, { ...sku, id: 's2' }];
  const attributes = [{ name: '材质', value: '陶瓷' }];
  // A blank value counts as missing, while attributes typed but not saved count as filled in. An
  // adopted plan gets neither step, though its attribute is missing and its SKUs repeat.
  const cases: [shown: Parameters<typeof planSections>, basic?: string, copy?: string][] = [
    [[job({})], '请先填写材质'],
    [[job({ attributes: [{ name: '材质', value: ' ' }] })], '请先填写材质'],
    [[job({ attributes })]],
    [[job({}), { attributes: { edited: attributes, before: [] } }]],
    [[job({ attributes, skus })], undefined, '“橙色 / 1个装”规格组合重复'],
    [[job({ skus }, '已采用方案')]],
    [[job({ category3: '玻璃杯' })]],
  ];
  const begun = job({ attributes });
  begun.preparation.name = '马克杯';
  begun.preparation.product_plan_completion = {
    basic: '需要处理',
    copy: '已完成',
    image: '已完成',
    blocking_items: ['请补齐商品名称和SKU基础信息'],
  } as never;
  // With a name, no SKUs and complete attributes, the shorter request replaces the text from
  // `blocking_items`.
  cases.push([[begun], '请先添加SKU']);
  for (const [shown, basic, copy] of cases) assert.deepEqual(stepsOf(...shown).slice(0, 2), [basic, copy]);
});
