/*
 * Checks which channels a select offers and how each is labelled, with one list in which each
 * entry stands for a different reason to be offered or left out.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type ImageProfile, imageProfileChoices, imageProfileOption } from './image-profiles.ts';

const profiles: ImageProfile[] = [
  { id: 'old', protocol: 'seedream_images_v3', name: '旧通道' },
  { id: 'system-builtin-seedream', protocol: 'ark_seedream_5_flash', has_key: true },
  { id: 'keyless', protocol: 'jimeng46_cv', has_key: false },
  { id: 'ark', protocol: 'ark_seedream_5_flash', model: 'flash' },
  { id: 'off', protocol: 'jimeng46_cv', enabled: false },
];

test('a select offers the usable channels, and the chosen one too when its kind is history', () => {
  const choices = (chosen: string) => imageProfileChoices(profiles, chosen).map(({ id }) => id);
  // `ark` and `off` have no `has_key`, and a channel is dropped only when that is false. `off`
  // stays in the list although it is disabled.
  assert.deepEqual(choices(''), ['ark', 'off']);
  assert.deepEqual(choices('keyless'), ['ark', 'off']);
  assert.deepEqual(choices('system-builtin-seedream'), ['ark', 'off']);
  // `old` is added because its protocol isn't supported. `keyless` has a supported one, so
  // choosing it adds nothing.
  assert.deepEqual(choices('old'), ['ark', 'off', 'old']);
  assert.deepEqual(imageProfileChoices(null, 'old'), []);
});

test('an option tells which channel it is and whether it can be chosen', () => {
  const options = imageProfileChoices(profiles, 'old').map(imageProfileOption);
  assert.deepEqual(options, [
    { value: 'ark', label: '火山方舟 Seedream 5.0 Flash · flash', disabled: false },
    { value: 'off', label: '即梦 4.6', disabled: true },
    { value: 'old', label: '旧通道（历史记录，只读）', disabled: true },
  ]);
  // The id alone decides here: the empty protocol doesn't matter, and the model `m` stays out of
  // the label.
  const builtin = imageProfileOption({ id: 'system-builtin-seedream', protocol: '', model: 'm' });
  assert.equal(builtin.label, '系统内置（由软件提供）');
});
