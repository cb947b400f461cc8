/*
 * Checks how the claims of a start request are joined to a product's photos. Claims for the same
 * photo become one entry, confirmed data goes before the request's, and a claim that finds no
 * photo is refused. The second test also passes the entries to `classify`, which puts roles and
 * SKUs on the photos themselves.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Attachment } from '../../../contract/products/attachments.ts';
import { classify } from '../../../images/design/photos/sop-source-images.ts';
import { testAttachment } from '../../../images/plans/test-planned-product.ts';
import { normalizeAnchorInput } from './stated-photo-roles.ts';

/**
 * The path differs by id, so a claim without an `attachment_id` can still find its photo.
 */
const photo = (id: string): Attachment => ({
  ...testAttachment(id, 'reference'),
  source_path: `/entry/${id}.png`,
});

test('a photo that was handed in twice has one role', () => {
  const auto = (role: string) => ({ role });
  const manual = (role: string) => ({ role, manual_override: true });
  // The first two cases swap the order to show that rank decides between automatic claims. A
  // manual claim wins over any automatic one, even with `unused`, and two manual claims must
  // agree.
  const cases: [claims: object[], role: string | RegExp, isManual?: boolean][] = [
    [[auto('product_front'), auto('product_detail')], 'product_front'],
    [[auto('product_detail'), auto('product_front')], 'product_front'],
    [[auto('product_side'), auto('product_back')], 'product_side'],
    [[auto('unused'), auto('style_reference')], 'style_reference'],
    [[manual('style_reference'), auto('product_primary')], 'style_reference', true],
    [[auto('product_primary'), manual('unused'), auto('product_front')], 'unused', true],
    [[manual('product_primary'), manual('product_primary')], 'product_primary', true],
    [[manual('product_primary'), manual('product_front')], /同一物理图片存在冲突的人工用途，请保留一个用途/],
  ];
  for (const [claims, role, isManual = false] of cases) {
    // The claims carry no id, so each one finds photo `a` by its path.
    const normalize = () =>
      normalizeAnchorInput([photo('a')], {
        reference_images: claims,
        reference_paths: claims.map(() => '/entry/a.png'),
      });
    if (role instanceof RegExp) {
      assert.throws(normalize, role);
      continue;
    }
    // `others` must be empty, because a second entry would mean that the claims were not merged.
    const [entry, ...others] = normalize();
    assert.deepEqual([entry?.role, entry?.manual_override, others], [role, isManual, []]);
  }
});

test('photos get the SKUs and roles that the seller has confirmed', () => {
  const photos = [photo('a'), photo('b')];
  // The first claim finds `b` by path, the second `a` by id, and the third `a` by the digest in
  // the file name. For `p1` the confirmed empty SKU list replaces `s1`, as it has
  // `sku_manual_override`. For `p3` only the confirmed role counts, so `s3` is ignored. Merging
  // the two claims for `a` keeps the manual `product_back` and joins `s2`, `s1` and `s1` into
  // `s2`, `s1`.
  const entries = normalizeAnchorInput(photos, {
    anchor_input: {
      images: [
        { ref_key: 'p1', role: 'style_reference', sku_ids: ['s1'] },
        { attachment_id: 'a', role: 'product_side', sku_ids: ['s2', 's1', 's2'] },
        { ref_key: 'p3', role: 'product_front', sku_ids: ['s1'], depicted_quantity: 2, depicted_unit: '个' },
      ],
    },
    reference_paths: ['/entry/b.png', '', `/later/${photo('a').sha256}.jpg`],
    confirmed_params: {
      image_roles: [
        { ref_key: 'p1', role: 'product_primary', sku_ids: [], sku_manual_override: true },
        { ref_key: 'p3', role: 'product_back', sku_ids: ['s3'], manual_override: true },
      ],
    },
  });
  classify(photos, { images: entries }, ['s1', 's2']);
  assert.deepEqual(
    photos.map(({ id, role, sku_ids }) => [id, role, sku_ids]),
    [
      ['a', 'product_back', ['s2', 's1']],
      ['b', 'product_primary', []],
    ],
  );
});

test('a claim without its photo is refused', () => {
  // An unknown id, a claim with neither id nor path, and a value that is no record all end in the
  // same refusal.
  for (const claim of [{ attachment_id: 'gone', name: '正面' }, {}, null])
    assert.throws(() => normalizeAnchorInput([photo('a')], { images: [claim] }), /没有上传成功/);
  // A request without any list of images is no error.
  assert.deepEqual(normalizeAnchorInput([photo('a')], {}), []);
});
