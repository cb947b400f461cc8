/*
 * Checks that attribute rows, which have no ids of their own, are recognised after the list has
 * changed. One test compares the keys that withKnownKeys hands on from the rows shown before; the
 * other sends edits with outdated rows through attributeEdits and looks at the form that remains.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftAttribute, DraftForm } from '../../../contract/listings/drafts.ts';
import { patchedForm } from '../draft-editor/index.ts';
import { attributeEdits, withKnownKeys } from './attribute-rows.ts';

const row = (name: string, value = ''): DraftAttribute => ({ name, value });

test('a row keeps its key while it is edited, and while others are added or removed', () => {
  const shown = withKnownKeys([], [row('材质'), row(''), row('', '红'), row('产地', '浙江')]);
  const [material, blank, red, origin] = shown.map(({ key }) => key);
  // Each case needs another way of matching: removed rows shift the others, which are found by
  // content; the renamed row is the only one left over; the refilled rows keep their index and
  // name.
  const cases: [change: string, rows: DraftAttribute[], keys: (string | undefined)[]][] = [
    ['removed', [row(''), row('', '红'), row('产地', '浙江')], [blank, red, origin]],
    ['renamed', [row('面料'), row(''), row('', '红'), row('产地', '浙江')], [material, blank, red, origin]],
    [
      'refilled',
      [row('材质', '棉'), row(''), row('', '红'), row('产地', '广东')],
      [material, blank, red, origin],
    ],
  ];
  // Two rows have no name, and still their keys must differ.
  assert.equal(new Set(shown.map(({ key }) => key)).size, 4);
  for (const [change, rows, keys] of cases)
    assert.deepEqual(
      withKnownKeys(shown, rows).map(({ key }) => key),
      keys,
      change,
    );
});

test('an edit finds its row after the list has changed, and changes no other row when it was removed', () => {
  let form: DraftForm = { attributes: [row('产地', '浙江'), row('材质', '棉'), row('产地', '广东')] };
  const edits = attributeEdits(patch => {
    form = patchedForm(form, patch);
  });
  const [first, second, third] = withKnownKeys([], form.attributes ?? []);
  assert.ok(first && second && third);
  edits.remove(first);
  // The row was shown at index 2 but now stands at 1, so it is found by its name and value.
  edits.edit(third, { value: '福建' });
  // 产地 with 浙江 is gone. The other 产地 must not be taken for it, so this edit and the second removal
  // change nothing.
  edits.edit(first, { value: '江西' });
  edits.remove(first);
  assert.deepEqual(form.attributes, [row('材质', '棉'), row('产地', '福建')]);
});
