/*
 * Counts how often a product is really read while its job, draft and rules change one after
 * another. The steps build on each other, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import type { FrozenCategoryRules } from '../../contract/products/preparation.ts';
import { createLastViews } from './last-views.ts';
import { readyProduct } from './test-product.ts';

test('a product is read again when it, its draft or the rules for it have changed', async t => {
  t.mock.timers.enable({ apis: ['Date'], now: 0 });
  const { job, draft } = readyProduct();
  job.preparation.category_rules = { expires_at: 60 } as FrozenCategoryRules;
  const lastView = createLastViews();
  const read = t.mock.fn(async () => ({ id: job.id }) as ProductView);
  const readsAfter = async (stored = job, current = draft) => {
    // The draft is cloned each time, so an equal draft has to count as unchanged even when it is
    // another object.
    await lastView(stored, structuredClone(current), read);
    return read.mock.callCount();
  };
  assert.equal(await readsAfter(), 1);
  assert.equal(await readsAfter(), 1);
  // The rules expire at 60 seconds: 60 * 1000 > 60000 is false, so they have just run out.
  t.mock.timers.setTime(60_000);
  assert.equal(await readsAfter(), 2);
  const changed = { ...draft, form: { ...draft.form, brand: '暖屿' } };
  assert.equal(await readsAfter(job, changed), 3);
  // A copy of the job counts as changed, since jobs are compared by identity.
  assert.equal(await readsAfter({ ...job }, changed), 4);
});
