/*
 * Renders the plan overview into one React root and reads the page text back, once with a current
 * check and once with an outdated one. Both renders share the same draft and check, so only
 * checkCurrent can make the text differ.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { DraftCheck } from '../../contract/listings/drafts.ts';
import { testDraft } from '../../contract/listings/test-draft.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import { ListingPlanOverview } from './listing-overview.tsx';

const root = createRoot(document.getElementById('root') as HTMLElement);
after(() => act(async () => root.unmount()));

test('the price range ignores rows without a price, and an outdated check shows no warnings as approved', async () => {
  // The highest price comes first, so the expected 8.00 ~ 12.50 also proves that the range is
  // ordered by value and that null does not count as 0.
  const skus = [12.5, null, 8].map((price, index) => ({ ...emptySku(`${index}`), price }));
  const item = testDraft({ form: { skus } });
  const check: DraftCheck = {
    ok: true,
    requires_confirmation: false,
    errors: [],
    warnings: ['编码重复'],
    store_count: 1,
    sku_count: 3,
    image_count: 0,
    checked_at: '',
    store_reviews: [],
  };
  const text = async (checkCurrent: boolean) => {
    await act(async () =>
      root.render(<ListingPlanOverview item={item} check={check} checkCurrent={checkCurrent} />),
    );
    return document.body.textContent ?? '';
  };
  assert.match(await text(true), /8\.00 ~ 12\.50 元（有SKU还没有填价格）.*已按当前检查放行的预警：编码重复/);
  assert.doesNotMatch(await text(false), /编码重复/);
});
