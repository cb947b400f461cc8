/*
 * Renders the card with one SKU and checks that its price field is closed in the very render that
 * turns editable off, and opens again when editable returns.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { testDraft } from '../../contract/listings/test-draft.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import { createDraftEditor } from './draft-editor/index.ts';
import { ProductCard } from './product-card.tsx';

Object.assign(window, { listingApp: { invoke: async () => [] } });

test('the SKU table is locked at the same moment as everything else, before its fields are drawn again', async () => {
  const root = createRoot(document.getElementById('root') as HTMLElement);
  const editor = createDraftEditor(async () => true);
  const draft = testDraft({ form: { spec1: '颜色', skus: [emptySku('1')] } });
  const card = (editable: boolean) => <ProductCard draft={draft} editor={editor} editable={editable} />;
  await act(async () => root.render(card(true)));
  // Either form of closing counts, since the lock comes first as inert around the table and later
  // as disabled fields.
  const isClosed = () => document.querySelector('[aria-label="价格-1"]')?.matches(':disabled, [inert] *');
  assert.equal(isClosed(), false);

  await act(async () => {
    // flushSync commits the urgent render alone, so the check sees the table before the deferred
    // value has followed.
    flushSync(() => root.render(card(false)));
    assert.equal(isClosed(), true);
  });
  // The deferred render is done and inert is gone, so the field itself must be disabled now.
  assert.equal(isClosed(), true);
  await act(async () => root.render(card(true)));
  assert.equal(isClosed(), false);
  await act(async () => root.unmount());
});
