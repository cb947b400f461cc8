/*
 * Changes a product that has no issues and compares what `readinessIssues` then returns.
 * `issuesAfter` asks for a new product on each call, so that cases don't build on each other. The
 * strict points for publishing count by default; the tests of facts, certificates and source
 * tables leave them out, which keeps outdated results from cluttering the expected issues. Fields
 * are expected in the order in which their points are built, and a field comes twice when two of
 * its points are open.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftSku } from '../../contract/listings/drafts.ts';
import { qualificationSignature } from './product-basics/certificates.ts';
import { readinessIssues } from './readiness.ts';
import { acceptResult, READY_SKU, readyProduct, storeFinding } from './test-product.ts';

type Product = ReturnType<typeof readyProduct>;

const sku = ({ draft }: Product) => draft.form.skus[0] as DraftSku;

function issuesAfter(change: (product: Product) => void, strict = true) {
  const product = readyProduct();
  change(product);
  return readinessIssues(product.job, product.draft, strict);
}

test('everything that is missing is named by its field', () => {
  // A change can also cost accepted results. With `子` added, the title has 31 characters and
  // differs from the accepted one, so `title` comes twice; with blanks around it, the trimmed
  // length is still 30 and only the accepted result is missed. A new price costs just the SKU
  // result, whereas a new value costs images, title and SKUs.
  const cases: [change: (product: Product) => void, fields: string[]][] = [
    [() => {}, []],
    [
      ({ job }) => Object.assign(job.preparation, { name: '', source: '' }),
      ['name', 'images', 'title', 'skus'],
    ],
    [({ draft }) => Object.assign(draft.form, { store_id: '' }), ['store_id', 'options']],
    [({ draft }) => Object.assign(draft.form, { store_ids: ['recstore02'] }), ['store_id']],
    [({ draft }) => Object.assign(draft.form, { store_ids: ['recstore01', 'recstore02'] }), []],
    [({ draft }) => Object.assign(draft.form, { spec1: '' }), ['options', 'category']],
    [({ draft }) => Object.assign(draft.form, { title: ` ${draft.form.title} ` }), ['title']],
    [({ draft }) => Object.assign(draft.form, { title: `${draft.form.title}子` }), ['title', 'title']],
    [({ draft }) => Object.assign(draft, { assets: [] }), ['main', 'detail', 'images']],
    [({ job }) => Object.assign(job.preparation.qualification, { status: 'required' }), ['qualification']],
    [product => Object.assign(sku(product), { value2: ' ' }), ['skus.0.value2', 'images', 'title', 'skus']],
    [
      product => Object.assign(sku(product), { value1: '蓝'.repeat(31) }),
      ['skus.0.value1', 'images', 'title', 'skus'],
    ],
    [({ draft }) => Object.assign(draft.form, { spec2: '' }), ['options', 'category']],
    [
      ({ draft }) => draft.form.skus.push({ ...READY_SKU, id: 's2' }),
      ['skus.0.value1', 'skus.1.value1', 'images', 'title', 'skus'],
    ],
    [product => Object.assign(sku(product), { image: '' }), ['skus.0.image', 'images']],
    [product => Object.assign(sku(product), { price: '' }), ['skus.0.price', 'skus']],
    [product => Object.assign(sku(product), { price: 0 }), ['skus.0.price', 'skus']],
    [product => Object.assign(sku(product), { price: 1.005 }), ['skus.0.price', 'skus']],
    [product => Object.assign(sku(product), { stock: 0 }), ['skus.0.stock', 'skus']],
    [
      ({ job }) => Object.assign(job.preparation.requests['order-title'] ?? {}, { state: 'stale' }),
      ['title'],
    ],
    // The formal check gives SKUs their codes. The seller gives other ones.
    [product => Object.assign(sku(product), { code: 'SP-1-1' }), []],
    [product => Object.assign(sku(product), { code: 'BOX-1' }), ['skus']],
  ];
  // The text of the change is the assertion message, so a failure shows which case it was.
  for (const [change, fields] of cases)
    assert.deepEqual(
      issuesAfter(change).map(({ field }) => field),
      fields,
      change.toString(),
    );
  // A stock of 0 stops only publishing: the change that gives two issues above gives none here.
  assert.deepEqual(
    issuesAfter(product => Object.assign(sku(product), { stock: 0 }), false),
    [],
  );
});

test('a listing that keeps its own images needs them in its draft, but none that were ordered', () => {
  const fieldsWith = (ai_image_generation: boolean, change: (product: Product) => void = () => {}) =>
    issuesAfter(product => {
      const { preparation } = product.job;
      preparation.operation_plan = { adopted: { execution_policy: { ai_image_generation } } };
      // Title and SKUs are accepted again under the new plan, so that the removed image order is
      // the only result that can be missing.
      for (const module of ['title', 'skus'] as const) acceptResult(product.job, product.draft, module);
      delete preparation.requests['order-images'];
      change(product);
    }).map(({ field }) => field);
  assert.deepEqual(fieldsWith(true), ['images']);
  assert.deepEqual(fieldsWith(false), []);
  // Keeping one's own images waives the order, not the images: main and detail ones are still
  // demanded.
  assert.deepEqual(
    fieldsWith(false, ({ draft }) => Object.assign(draft, { assets: [] })),
    ['main', 'detail'],
  );
});

test('an open fact stops everything that would be made from it', () => {
  // One flaw at a time, with the rest of the fact intact: each is enough to open the single
  // `facts` point.
  for (const change of [{ status: 'pending' }, { status: 'conflict' }, { source: '' }, { field: '' }]) {
    const issues = issuesAfter(({ job }) => Object.assign(job.preparation.facts[0] ?? {}, change), false);
    assert.deepEqual(issues, [{ field: 'facts', message: '事实缺少依据或仍待确认/冲突' }]);
  }
});

test('the store page decides about certificates, but only when it could be read for this draft', () => {
  // `answer` becomes the product's own qualification status. A finding of `clear` or `blocked`
  // overrules it, while `untrusted` leaves the decision to it: `not_applicable` passes and
  // `unknown` doesn't. A case without `message` expects no issue.
  const cases: [
    status: 'clear' | 'blocked' | 'untrusted',
    answer: 'unknown' | 'not_applicable',
    isRead: boolean,
    message?: RegExp,
  ][] = [
    ['clear', 'unknown', true],
    ['clear', 'not_applicable', false, /重新读取/],
    ['blocked', 'not_applicable', true, /^缺少商品资质$/],
    ['blocked', 'not_applicable', false, /重新读取/],
    ['untrusted', 'not_applicable', true],
    ['untrusted', 'unknown', true, /^缺少商品资质$/],
  ];
  for (const [status, answer, isRead, message] of cases) {
    const [issue] = issuesAfter(({ job, draft }) => {
      job.preparation.qualification.status = answer;
      // A finding counts only for the form whose signature it carries. `before` stands for one
      // that was made for another state of the form.
      const signature = isRead ? qualificationSignature(draft.form) : 'before';
      const issues = status === 'clear' ? [] : ['缺少商品资质'];
      job.preparation.platform_qualification = storeFinding({ status, issues, signature });
    }, false);
    assert.match(issue?.message ?? '', message ?? /^$/, `${status} ${answer} ${isRead}`);
  }
});

test('SKUs from a source table have to follow the choice that the seller made last', () => {
  const mapping = { value1: '规格名称', confirmed: true };
  const change = (chosen: object, changes: Partial<DraftSku> = {}) =>
    issuesAfter(({ job, draft }) => {
      const { preparation } = job;
      preparation.pricing.mode = 'source_plus';
      const matrix = { version: 2, spu_codes: ['P1'], source_attachment_id: 't1', mapping };
      preparation.matrix = matrix as typeof preparation.matrix;
      // Matrix and workflow name the same codes, table and mapping, so the matrix is current
      // unless `chosen` overrides one of them.
      preparation.workflow = { spu_codes: ['P1'], snapshot: 't1', mapping, ...chosen };
      Object.assign(draft.form.skus[0] ?? {}, {
        source_sku_code: 'K1',
        pricing_errors: ['缺少快递费'],
        ...changes,
      });
    }, false);
  assert.deepEqual(change({}), [{ field: 'pricing', message: 'K1：缺少快递费' }]);
  // A SKU without `source_sku_code` is named by its values in the message, and the missing binding
  // is itself the fault.
  const unbound = { source_sku_code: undefined, pricing_errors: undefined };
  assert.deepEqual(change({}, unbound), [
    { field: 'pricing', message: 'SKU“蓝色 / 大号”：先绑定真实来源SKU' },
  ]);
  // One difference is enough. The `matrix` point is built before those on pricing, so it comes
  // first although the SKU's pricing error is still open.
  for (const chosen of [{ snapshot: 't2' }, { spu_codes: [] }, { mapping: undefined }])
    assert.equal(change(chosen)[0]?.field, 'matrix');
});
