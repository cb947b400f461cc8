/*
 * Checks which source `currentCopyValue` takes a text from, by leaving out the adopted and the
 * proposed one in turn.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { adoptedCopy } from '../../../../contract/products/listing-texts.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import { currentCopyValue } from './current-text.ts';

test('a text is the adopted one, else the proposed one, else that of the draft', () => {
  // Only the fields that the draft's texts are read from.
  const form = { title: '草稿标题', skus: [{ id: 's1', value1: '白色', value2: '' }] } as never;
  const product = (adopted?: string, proposed?: ProductPlan) => ({
    form,
    preparation: {
      revision: 1,
      ...(adopted !== undefined && {
        copy_skills: { title: { adopted: adoptedCopy('title', adopted, 'manual') } },
      }),
      ...(proposed && { operation_plan: { proposed } }),
    },
  });
  const proposed = { title: '方案标题', sku_copy: [] };

  assert.equal(currentCopyValue('title', product('采用标题', proposed)), '采用标题');
  // An empty adopted title counts as none, so the proposal shows.
  assert.equal(currentCopyValue('title', product('', proposed)), '方案标题');
  assert.equal(currentCopyValue('title', product()), '草稿标题');
  // An empty list is different: it is truthy, so the proposal's empty list wins over the draft's
  // row.
  assert.deepEqual(currentCopyValue('sku_copy', product(undefined, proposed)), []);
  assert.deepEqual(currentCopyValue('sku_copy', product()), [
    { id: 's1', value1: '白色', value2: '', fact_ids: [] },
  ]);
});
