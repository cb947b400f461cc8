/*
 * Checks which steps a listing still needs before it can be published, and what each of them says
 * and offers. The tests build a draft and a planned job from the shared test listing, change only
 * what the case is about, and pass both to listingSteps. One test covers the text for empty and
 * wrong fields, one is a table of issues with the steps expected for them, and one covers SKUs
 * that share a photo.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftCheck, DraftForm } from '../../contract/listings/drafts.ts';
import type { ProductPlanRecord } from '../../contract/products/plan.ts';
import type { ReadinessIssue } from '../../contract/products/preparation.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import { hintsOf, listingSteps } from './steps-before-publishing.ts';
import { testListing, testPlannedJob } from './test-listing.ts';

interface Case {
  issues?: string[];
  /** Of the issues, when it counts. */
  message?: string;
  /** Of its record. */
  product?: object;
  plan?: ProductPlanRecord;
  form?: DraftForm;
}

/** Each step that isn't done, with what prepares it and the ways out. */
function openSteps({ issues = [], message, product, plan, form }: Case): string {
  const draft = testListing(form);
  // A given message goes to all issues of the case; otherwise the field name stands in for it,
  // since most cases depend on the field alone.
  const found = issues.map((field): ReadinessIssue => ({ field, message: message ?? field }));
  const job = testPlannedJob({ issues: found, ...product }, plan, draft);
  // Without a check result, stores or attributes, the hints can't come from an earlier check.
  const hints = hintsOf(draft, { stores: [], check: null, checkCurrent: false, attributeState: null });
  return listingSteps({ job, draft, hints })
    .filter(({ state }) => state !== 'done')
    .map(({ key, state, task, ways = [], hints = [] }) => {
      // Puts a step into one string, in the order key, state, task, targets of the hints, ways
      // out. So 'images next prepare own' is the images step, ready to run with the prepare task,
      // with own images as its way out. Parts that are absent leave no gap.
      return [key, state, ...(task ? [task] : []), ...hints.map(({ target }) => target), ...ways];
    })
    .map(step => step.join(' '))
    .join(', ');
}

test('a field that is filled in wrongly is named with its fault, as soon as none is empty', () => {
  const stepWith = (form: DraftForm) => {
    const draft = testListing(form);
    const last = { check: { ok: false, errors } as DraftCheck, checkCurrent: true };
    const hints = hintsOf(draft, { stores: [], attributeState: null, ...last });
    return listingSteps({ job: testPlannedJob(), draft, hints })[0];
  };
  // Declared after the function that uses it, which works because stepWith is first called below.
  const errors = ['发布日期：2030-01-05 已经过去'];
  // With an empty field, the count is 2, but the need names only that field. The date that has
  // passed isn't mentioned yet.
  assert.deepEqual(
    [stepWith({ spec1: '' })?.text, stepWith({ spec1: '' })?.need],
    ['还差 2 处', '还没有填好：规格一名称'],
  );
  // Once the field is filled in, the need is the error of the check, word for word.
  assert.equal(stepWith({})?.need, errors[0]);
});

/**
 * An image request in a given state. Its key 'r' is the id that the cases' plan points to, which
 * is how the images step finds it. The status of the progress is separate: 'claimed' alone is
 * expected to count as working, but 'claimed' with 'failed' as open.
 */
const order = (state: string, status?: string) => ({
  requests: { r: { module: 'images', state, progress: status && { status } } },
});
/**
 * A store reading that has failed, for one store and one category. Some cases replace parts of it:
 * with a successful attempt, only the certificates stay unsettled. Another case changes the
 * category of the form to 收纳篮, and the failure no longer counts, so the store step goes from
 * 'open' back to 'next'.
 */
const NOT_READ = {
  store_verification_attempt: { matched: false, error: '没有登录', at: '', observation: null },
  platform_qualification: {
    status: 'untrusted',
    store_id: 's1',
    category: ['家居', '收纳', '收纳箱'],
    issues: [],
  },
};

test('whatever the gate of a listing asks for has a step with its way out', () => {
  // Each row has a name, what differs from a complete listing, and the steps left, separated by
  // commas. Their order counts, and so does that of the ways, because the first way is the usual
  // one. The first row changes nothing and so expects an empty string. Several rows differ from a
  // neighbour in one detail, to show what that detail decides: with the store not read, for
  // example, the content step turns from 'next' to 'later'.
  const cases: [name: string, product: Case, expected: string][] = [
    ['complete', {}, ''],
    ['a field', { form: { spec1: '' }, issues: ['category'] }, 'fields open sku'],
    ['the page has not found it', { issues: ['skus.0.value1'] }, 'fields open sku'],
    ['only the plan has it', { issues: ['facts'] }, 'fields open plan-basic'],
    [
      'no store',
      { form: { store_id: '', store_ids: [] }, issues: ['options'] },
      'fields open target, store later',
    ],
    ['store', { issues: ['options', 'qualification'] }, 'store next verify'],
    ['not read', { issues: ['options'], product: NOT_READ }, 'store open verify answer'],
    [
      'read without its certificates',
      {
        issues: ['qualification'],
        product: { ...NOT_READ, store_verification_attempt: { matched: true, error: '' } },
      },
      'store open verify answer',
    ],
    [
      'not read, and then another category',
      { issues: ['options'], product: NOT_READ, form: { category3: '收纳篮' } },
      'store next verify',
    ],
    [
      'a certificate that the seller has named',
      {
        issues: ['qualification'],
        message: '缺少资质图片',
        product: { ...NOT_READ, qualification: { status: 'required', source: '质检报告' } },
      },
      'store open certificate answer',
    ],
    ['title too short', { form: { title: '短' }, issues: ['title'] }, 'content open plan-copy'],
    [
      'prices of a table',
      { issues: ['pricing'], product: { pricing: { mode: 'source_plus' } } },
      'content open plan-basic',
    ],
    [
      'prices beside a table whose costs have changed',
      { issues: ['pricing', 'skus'], product: { matrix: {}, pricing: { mode: 'direct' } } },
      'content open plan-basic',
    ],
    [
      'prices that are calculated',
      {
        form: {
          skus: [{ id: 'k', code: 'K', value1: '大号', value2: '', price: null, stock: 5, image: 'i' }],
        },
        issues: ['skus.0.price', 'skus'],
        product: { matrix: {}, pricing: { mode: 'cost_plus' } },
      },
      'content next prepare',
    ],
    [
      'nothing made yet',
      { issues: ['title', 'skus', 'pricing', 'images'] },
      'content next prepare, images next prepare own',
    ],
    ['after the store', { issues: ['options', 'skus'] }, 'store next verify, content next prepare'],
    [
      'the store is not read',
      { issues: ['options', 'skus'], product: NOT_READ },
      'store open verify answer, content later',
    ],
    [
      'another price',
      { issues: ['skus'], product: { requests: { r: { module: 'skus', receipt_id: 'x' } } } },
      'content next prices',
    ],
    [
      'no photo',
      { issues: ['skus', 'images'], product: { attachments: [] } },
      'content later, images open photos own',
    ],
    [
      'photos with another use',
      { issues: ['images'], plan: { image_anchor_reclassification: true } },
      'images open adopt own',
    ],
    [
      'no planned images',
      { issues: ['images'], product: { ...order('pending'), image_layers: { plan: { count: 0 } } } },
      'images open own',
    ],
    ['images not ordered', { issues: ['images', 'main'] }, 'images next prepare own'],
    [
      'waiting for a producer',
      { issues: ['images'], product: order('pending') },
      'images working plan-images own',
    ],
    ['being made', { issues: ['images'], product: order('claimed') }, 'images working plan-images own'],
    ['failed', { issues: ['images'], product: order('claimed', 'failed') }, 'images open plan-images own'],
    [
      'own images, and a SKU that was added later',
      {
        form: { skus: [{ ...emptySku('new'), value1: '小号', price: 9.9 }] },
        issues: ['skus.0.image'],
        plan: { adopted: { execution_policy: { ai_image_generation: false } } },
      },
      'images open sku',
    ],
  ];
  for (const [name, product, expected] of cases) {
    // Every case gets the request id, so that the requests made by order belong to the plan. What
    // a case says about its plan comes after it and wins.
    const plan = { image_request_id: 'r', ...product.plan };
    // The name goes along as the message, as all rows share this one assertion.
    assert.equal(openSteps({ ...product, plan }), expected, name);
  }
});

test('a SKU that looks like another one is counted until it gets its own image', () => {
  const imagesStep = (image: string) => {
    const [sku = emptySku('k')] = testListing().form.skus ?? [];
    // The second SKU copies the first, apart from its id, its value and the image under test, so
    // that only this image can change the result.
    const draft = testListing({ skus: [sku, { ...sku, id: 'l', value1: '小号', image }] });
    const shown = { i: 'main', own: 'detail' };
    draft.assets.push({ id: 'own', name: 'own.png', file: 'own.png', sha256: '', category: 'sku' });
    // Gives each asset the hash of the photo it shows. Asset 'own' gets 'detail', and 'i' or one
    // not listed gets 'main'. The same hashes stand in the attachments below, which ties the
    // assets to the seller's photos.
    draft.assets = draft.assets.map(asset => ({
      ...asset,
      sha256: shown[asset.id as keyof typeof shown] ?? 'main',
    }));
    const photo = { name: 'p.png', dimensions: { width: 900, height: 900 } };
    // The main photo is assigned to SKU k alone, and the detail photo to none. SKU l therefore has
    // no claim to the main photo, even when it shows it.
    const attachments = [
      { ...photo, id: 'p', sha256: 'main', role: 'product_primary', sku_ids: ['k'] },
      { ...photo, id: 'q', sha256: 'detail', role: 'product_detail' },
    ];
    const listed_photos = ['main', 'detail'].map(sha256 => ({
      category: 'sku' as const,
      sha256,
      sku_ids: [],
    }));
    const { adopted } = testPlannedJob().preparation.operation_plan ?? {};
    // Nothing is generated in this plan; the seller's photos are used as they are.
    const execution_policy = { ai_image_generation: false, uses_photos: true };
    const plan = { adopted: { ...adopted, execution_policy } };
    const job = testPlannedJob({ attachments, listed_photos }, plan, draft);
    return listingSteps({ job, draft, hints: [] }).find(({ key }) => key === 'images')?.text;
  };
  // With 'i', l shows the main photo that belongs to k, so 1 SKU is counted; k isn't. With 'own',
  // l shows the detail photo, nobody is counted, and the text names the 2 listed photos instead.
  assert.deepEqual([imagesStep('i'), imagesStep('own')], ['1 个SKU先用主照片', '用你的 2 张照片']);
});
