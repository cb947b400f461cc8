/*
 * Checks where a listing's images come from when the plan's policy, the product's starter and the
 * image channels say different things. The first test covers policies and starters with no channel
 * read, the second the channels alone. Channels are kept in module state that both tests share, so
 * their order matters: the first expects `photos` because nothing usable has been read yet.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BUILTIN_IMAGE_PROFILE } from '../../contract/images/channels.ts';
import type { ExecutionPolicy, ProductPlanRecord } from '../../contract/products/plan.ts';
import { type ImageSource, imageSource } from './image-source.ts';
import { readImageChannels } from './usable-channels.ts';

test('only a new product of the window stands on its photos before the seller has said so', () => {
  const plan = (execution_policy?: ExecutionPolicy) => ({ execution_policy });
  const photos = { ai_image_generation: false, uses_photos: true };
  // A policy in the shown plan decides first, then that of the adopted one. In the last two rows
  // the proposal has none: an adopted plan without a policy means `made`, while one that chose
  // photos passes that on.
  const cases: [starter: string, record: ProductPlanRecord, source: ImageSource][] = [
    ['product-entry-1', { state: '待审核方案', proposed: plan() }, 'photos'],
    ['shop-order-1', { state: '待审核方案', proposed: plan() }, 'made'],
    ['product-entry-1', { state: '待审核方案', proposed: plan({ uses_photos: false }) }, 'made'],
    ['product-entry-1', { state: '待审核方案', proposed: plan({ ai_image_generation: false }) }, 'added'],
    // Its images may have been paid for.
    ['product-entry-1', { state: '待审核方案', proposed: plan(), adopted: plan() }, 'made'],
    ['product-entry-1', { state: '待审核方案', proposed: plan(), adopted: plan(photos) }, 'photos'],
  ];
  for (const [external_request_id, operation_plan, source] of cases)
    assert.equal(imageSource({ external_request_id, preparation: { operation_plan } } as never), source);
});

test('a new plan has its images made only when a channel can make them all, also after a failed read', async () => {
  // Fit to make images as it stands. Each row below but the last spoils one property.
  const own = { id: 'own', protocol: 'ark_seedream_5_flash', has_key: true };
  // Replaces the host's answer and reads the channels anew, so each call judges the latest list
  // that could be read. The product is started here and has no policy, which leaves the decision
  // to the channels.
  const source = async (answer: () => unknown) => {
    Object.assign(window, { listingApp: { invoke: async () => answer() } });
    await readImageChannels();
    const operation_plan = { state: '待审核方案', proposed: {} };
    return imageSource({ external_request_id: 'product-entry-1', preparation: { operation_plan } } as never);
  };
  // The usable channel has to come last, because the failed read afterwards relies on it.
  const cases: [channel: object, ImageSource][] = [
    [{ ...own, protocol: 'jimeng46_cv' }, 'photos'],
    [{ ...own, has_key: false }, 'photos'],
    [{ ...own, enabled: false }, 'photos'],
    [{ ...own, id: BUILTIN_IMAGE_PROFILE }, 'photos'],
    [own, 'made'],
  ];
  for (const [channel, expected] of cases) assert.equal(await source(() => [channel]), expected);
  // The read fails without throwing here, and the channel from the last row still counts. Had the
  // list been emptied, the source would be `photos`.
  assert.equal(await source(() => Promise.reject(new Error('磁盘已满'))), 'made');
});
