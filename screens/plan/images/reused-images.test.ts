/*
 * Checks how many requests planned images would still cost after `madeBefore` has taken over what
 * earlier orders made. `costs` puts the images that were found in place of the planned ones, and
 * returns how many were found, followed by the lowest and the highest number of paid requests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { paidRequests } from '../../../contract/images/costs.ts';
import { madeBefore } from './reused-images.ts';

const CHANNEL = { id: 'own', protocol: 'ark_seedream_5_flash', model: 'image-1' } as const;

/**
 * Copy, design and instance key all come from the id, so an image equals only the slot with its
 * own id, until `changes` alter one of them.
 */
function image(id: string, changes: object = {}) {
  const recipe = { design: { main_decision_task: id }, instance_key: `texts of ${id}` };
  const size = { width: 1024, height: 1024 };
  return { id, kind: 'main', copy: id, reference_ids: ['photo'], recipe, ...size, ...changes } as never;
}

test('only what has changed since the images were made costs something again', () => {
  const review = { passed: true, anchor_verified: true };
  const made = (id: string, changes?: object) => ({
    ...(image(id) as object),
    state: 'completed',
    asset: {},
    review,
    fits_set: true,
    ...changes,
  });
  const slots = [
    made('a'),
    // Its set was never finished.
    made('b', { fits_set: false }),
    made('wrong', { review: { passed: false } }),
    made('paid', { state: 'received', asset: null, review: null, fits_set: false }),
    made('lost', { state: 'expired', asset: null, review: null }),
  ];
  const plan = { profile: CHANNEL, state: 'ready', slots, references: [{ id: 'photo', sha256: 'p1' }] };
  const costs = (images: never[], { photo = 'p1', channel = CHANNEL as object, state = 'ready' } = {}) => {
    const job = { preparation: { attachments: [{ id: 'photo', sha256: photo }] } } as never;
    // The seller has sent this one back since.
    const earlier = { ...plan, state, slots: [made('wrong')] };
    // Older plans come first. For `wrong` the equal slots are a usable one and then a refused one;
    // the search begins at the refused one, so the older picture isn't brought back.
    const found = madeBefore(images, job, [earlier, { ...plan, state }] as never, channel as never);
    const all = images.map(image => found.get((image as { id: string }).id) ?? image);
    return [found.size, ...paidRequests(all).paid];
  };
  const same = [image('a'), image('b')];
  // `b` is free as well: `takenOver` sets `fits_set` whenever there is a review, whatever the slot
  // said.
  assert.deepEqual(costs(same), [2, 0, 0]);
  assert.deepEqual(costs([image('a'), image('b', { copy: '新规格' })]), [1, 1, 3]);
  assert.deepEqual(costs([image('a'), image('b', { manual_theme: '户外' })]), [1, 1, 3]);
  assert.deepEqual(costs([image('a'), image('wrong')]), [1, 1, 3]);
  // One request is already paid, so at best nothing is added, and at most two instead of three.
  assert.deepEqual(costs([image('paid')]), [1, 0, 2]);
  assert.deepEqual(costs([image('lost')]), [0, 1, 3]);
  // The hash differs from the one in the plan's references, so neither image is taken over: twice
  // one to three requests.
  assert.deepEqual(costs(same, { photo: 'p2' }), [0, 2, 6]);
  assert.deepEqual(costs(same, { channel: { ...CHANNEL, model: 'image-2' } }), [0, 2, 6]);
  assert.deepEqual(costs(same, { state: 'working' }), [0, 2, 6]);
});
