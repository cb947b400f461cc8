/*
 * Looks methods up in both tables of the module and checks two promises: a name is accepted only
 * by the table that has it, and a caller's change reaches nobody else.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { all, capabilityFor, localCapabilityFor } from './sop-image-capabilities.ts';

test('only known protocols and methods are accepted, each in its own table', () => {
  assert.deepEqual(
    all().map(({ protocol, reference_input_limit }) => [protocol, reference_input_limit]),
    [
      ['jimeng46_cv', 14],
      ['seedream_images_v3', 10],
      ['ark_seedream_5_flash', 10],
    ],
  );
  assert.equal(localCapabilityFor('local_detail_template').role, 'typed_detail');
  // `local_standard_hero` is in the other table, and `toString` is inherited by plain objects, so
  // a check with `in` would accept it.
  for (const protocol of [undefined, '', 'local_standard_hero', 'toString'])
    assert.throws(() => capabilityFor(protocol), /不支持的图片渠道协议/);
  assert.throws(() => localCapabilityFor('ark_seedream_5_flash'), /不支持的本地做图方式/);
});

test('nobody can change what others read', () => {
  const capability = capabilityFor('jimeng46_cv');
  capability.reference_input_limit = 1;
  // The copy is shallow: `prompt_budget` is still the shared, frozen object.
  assert.throws(() => Object.assign(capability.prompt_budget ?? {}, { hard_max_chars: 9 }), TypeError);
  assert.equal(capabilityFor('jimeng46_cv').reference_input_limit, 14);
});
