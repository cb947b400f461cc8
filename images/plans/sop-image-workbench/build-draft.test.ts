/*
 * Tests that building a draft again carries over the right parts of the earlier one, and that
 * prompt digests follow only what an image is told. The second test attaches prompts repeatedly to
 * one draft while the product varies, so that a different digest can come only from the product.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import { testPlannedProduct } from '../test-planned-product.ts';
import { buildDraft, draftDigest } from './build-draft.ts';
import { newDraftSelection } from './main-and-sku-photos.ts';
import { attachPromptBundles } from './prompt-digests.ts';

const slot: ImageSlot = {
  id: 'm1',
  kind: 'main',
  image_type: 'marketing_hero',
  order: 1,
  width: 1024,
  height: 1024,
  copy: '可折叠',
  scene: '',
  sku_ids: [],
  fact_ids: ['feature'],
  reference_ids: ['front'],
};

test('a draft that is built again keeps its settings and the bindings of its texts, but not its design', () => {
  const product = testPlannedProduct();
  const first = buildDraft(product, {
    images: [slot],
    material_selection: newDraftSelection(product.sources, []),
    reference_mode: 'reference',
    image_content_version: 2,
  });
  // Only the images are given here, so the settings must come from the first draft. The content
  // version must not, as it belongs to the images of one plan.
  const second = buildDraft(product, { images: [{ ...slot, copy: '可折叠\n带盖' }] }, first);
  assert.equal(second.revision, 2);
  assert.deepEqual(
    [second.reference_mode, second.material_selection, second.image_content_version],
    ['reference', first.material_selection, undefined],
  );
  const [before, after] = [first, second].map(({ images }) => images[0]?.copy_entries?.[0]);
  assert.deepEqual([before?.text, after?.text], ['可折叠', '可折叠\n带盖']);
  // The id is derived from the text when it is first made, so deriving it again would give another
  // one.
  assert.equal(after?.binding_id, before?.binding_id);
  assert.equal(second.digest, draftDigest(second));
});

test('an image has another prompt only when what it is told has changed', () => {
  const product = testPlannedProduct();
  const draft = buildDraft(product, { images: [slot, { ...slot, id: 'm2' }], image_content_version: 2 });
  const digests = (changed = product, ids?: string[]) =>
    attachPromptBundles(draft, changed, ids).images.map(image => image.prompt_bundle?.prompt_digest);
  const before = digests();
  // Without this check, comparing missing digests with each other below would pass as well.
  assert.ok(before.every(Boolean));

  const { form } = product;
  const repriced = { ...form, skus: form.skus?.map(sku => ({ ...sku, price: 1 })) };
  assert.deepEqual(digests({ ...product, form: repriced }), before);

  const renamed = testPlannedProduct({ name: '带盖收纳箱' });
  // Only m1 is asked for, so m2 keeps its old digest although the new name would concern it too.
  const [m1, m2] = digests(renamed, ['m1']);
  assert.notEqual(m1, before[0]);
  assert.equal(m2, before[1], 'an image that nobody asked for');
});
