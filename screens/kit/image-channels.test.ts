/*
 * Checks which image channels a select offers and how its options are labelled. Both tests share
 * one list of profiles, in which each entry is a different case.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { imageProfileChoices, imageProfileOption, type ListedChannel } from './image-channels.ts';

const ARK = 'ark_seedream_5_flash';
const JIMENG = 'jimeng46_cv';
/**
 * An entry without `enabled` counts as switched on. `keyless` is never offered, while `off` has a
 * key and is offered as an option that can't be chosen.
 */
const profiles: ListedChannel[] = [
  { id: 'old', protocol: 'seedream_images_v3', name: '旧渠道', model: '', has_key: true },
  { id: 'system-builtin-seedream', protocol: ARK, name: '系统内置', model: 'flash', has_key: true },
  { id: 'keyless', protocol: JIMENG, name: '即梦', model: '', has_key: false },
  { id: 'ark', protocol: ARK, name: '小满的账号', model: 'flash', has_key: true },
  { id: 'off', protocol: JIMENG, name: '即梦 4.6', model: '', has_key: true, enabled: false },
];

test('a select offers the usable channels, and the chosen one too when its kind is history', () => {
  const choices = (chosen: string) => imageProfileChoices(profiles, chosen).map(({ id }) => id);
  assert.deepEqual(choices(''), ['ark', 'off']);
  assert.deepEqual(choices('keyless'), ['ark', 'off']);
  assert.deepEqual(choices('system-builtin-seedream'), ['ark', 'off']);
  // Unlike the two choices before it, this one is added to the list, after the usable channels.
  assert.deepEqual(choices('old'), ['ark', 'off', 'old']);
  assert.deepEqual(imageProfileChoices(null, 'old'), []);
});

test('an option tells which channel it is and whether it can be chosen', () => {
  // The built-in profile is added by hand, because imageProfileChoices leaves it out.
  const options = [...imageProfileChoices(profiles, 'old'), ...profiles.slice(1, 2)].map(imageProfileOption);
  // The model follows the name only for `ark`: `off` and `old` have none, and the built-in label
  // leaves its model out.
  assert.deepEqual(options, [
    { value: 'ark', label: '小满的账号 · flash', disabled: false },
    { value: 'off', label: '即梦 4.6', disabled: true },
    { value: 'old', label: '旧渠道（历史记录，只读）', disabled: true },
    { value: 'system-builtin-seedream', label: '系统内置（由软件提供）', disabled: false },
  ]);
});
