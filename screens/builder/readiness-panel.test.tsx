/*
 * Renders the readiness panel with one store id and one blank SKU, then checks what a click on a
 * hint reports and how the store is named.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { testDraft } from '../../contract/listings/test-draft.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import { ListingReadinessPanel } from './readiness-panel.tsx';

const root = createRoot(document.getElementById('root') as HTMLElement);
after(() => act(async () => root.unmount()));

test('a click on a hint goes to its SKU, and a store without a record is named by its id', async () => {
  // No `stores` are passed, so the panel falls back to an empty list. It still shows the store
  // lines, and `r1` stands for itself.
  const item = testDraft({ form: { store_ids: ['r1'], skus: [emptySku('s1')] } });
  const calls: unknown[][] = [];
  await act(async () =>
    root.render(<ListingReadinessPanel item={item} onNavigate={(...call) => calls.push(call)} />),
  );
  const line = [...document.querySelectorAll('.readiness-hints li')].find(({ textContent }) =>
    textContent?.includes('缺少对应图片'),
  );
  line?.querySelector('button')?.click();
  assert.equal(calls.length, 1);
  const [target, hint] = calls[0] as [string, { sku_id?: string }];
  assert.deepEqual([target, hint.sku_id], ['sku', 's1']);
  assert.match(document.body.textContent ?? '', /r1：待处理：店铺配置未加载/);
});
