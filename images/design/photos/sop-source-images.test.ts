/*
 * Checks how photos of a job are frozen, sorted, reclassified and reported, against
 * `sop-source-images.ts`. Attachments are made by `photo`, and `frozen` sends one through the real
 * `freezeSources`, so later tests start from lists with the shape that freezing gives. Flaws are
 * put on after freezing, because freezing itself sets `confirmed` and a known role. Refusals are
 * matched by a part of their Chinese message, so rewording a message can break a test. `classify`
 * edits its attachments in place, so its tests compare the array that they passed in.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SourceImage } from '../../../contract/images/source-images.ts';
import type { Attachment, ReferenceBinding } from '../../../contract/products/attachments.ts';
import type { ProductionInput } from '../../../contract/products/orders.ts';
import {
  classify,
  depictedOf,
  freezeSources,
  type ImageOrder,
  imageDiagnostics,
  imageSnapshots,
  sourceImages,
} from './sop-source-images.ts';

/**
 * `fields` is spread last, so a test can also take something away: `{ dimensions: undefined }`
 * turns the photo into a document without a size.
 */
function photo(id: string, fields: Partial<Attachment> = {}): Attachment {
  const dimensions = { width: 800, height: 800 };
  return { id, name: `${id}.jpg`, sha256: `digest of ${id}`, path: `/job/${id}.jpg`, dimensions, ...fields };
}

/**
 * The cast hides that the result is undefined when freezing drops the attachment, so this fits
 * only photos that survive it.
 */
function frozen(id: string, fields: Partial<Attachment> = {}): SourceImage {
  return freezeSources([photo(id, fields)])[0] as SourceImage;
}

test('a photo gets its role from its own word, else from the rows of the template', () => {
  const row = (fields: Partial<ReferenceBinding>) => ({ attachment_id: 'a', ...fields });
  // An expected `undefined` means that the photo is dropped, not that it lacks a role.
  // `constructor` stands for words that a lookup in a plain object would wrongly find. In the last
  // case a row marks a qualification, which outweighs the photo's own `product_front`.
  const cases: [string | undefined, ReferenceBinding[], string | undefined][] = [
    ['产品正面', [row({ role: '白底图' })], 'product_front'],
    ['main_reference', [], 'style_reference'],
    [undefined, [row({ role: '主图参考' })], 'style_reference'],
    // The row of a SKU names its picture without a word; the list of materials has the word.
    [undefined, [row({ sku_id: 's1' }), row({ kind: '产品主图' })], 'product_primary'],
    ['constructor', [], 'reference'],
    ['资质', [], undefined],
    ['product_front', [row({ sku_id: 's1' }), row({ kind: '资质图' })], undefined],
  ];
  for (const [role, rows, expected] of cases) {
    // The second argument is left undefined to keep the default `pathOf`.
    const [image] = freezeSources([photo('a', { role })], undefined, rows);
    assert.equal(image?.role, expected, `${role}, ${JSON.stringify(rows)}`);
  }
  assert.deepEqual(freezeSources([photo('a', { dimensions: undefined })]), [], 'a document');
});

test('a frozen photo keeps what the seller has said about it', () => {
  const said = {
    asset_id: 'asset-a',
    role: 'style_reference',
    style_domain: 'hero',
    sku_ids: ['s1'],
  } as const;
  // `kind` is missing from the expected photo, because freezing copies chosen fields and not the
  // whole attachment. `sku_ids` is given again since `as const` made the first list readonly.
  const { dimensions, ...image } = frozen('a', { ...said, sku_ids: ['s1'], kind: 'image' });
  assert.deepEqual(image, {
    ...said,
    id: 'asset-a',
    path: '/job/a.jpg',
    confirmed: true,
    name: 'a.jpg',
    sha256: 'digest of a',
  });
  // The cast gets a wrong domain past the compiler, as data from outside could; the check has to
  // happen at run time.
  assert.throws(() => frozen('a', { style_domain: 'main' as 'hero' }), /风格参考域/);
});

test('a photo belongs to its own SKUs, else to those whose rows name it', () => {
  // For `a` the rows give s1, then s2, s1 and an empty id. Without the repeat and the empty one,
  // s1 and s2 remain, and s3 stays with `b`.
  const rows = [
    { attachment_id: 'a', sku_id: 's1' },
    { attachment_id: 'a', sku_ids: ['s2', 's1', ''] },
    { attachment_id: 'b', sku_id: 's3' },
  ];
  const skus = (sku_ids?: string[]) => freezeSources([photo('a', { sku_ids })], undefined, rows)[0]?.sku_ids;
  assert.deepEqual(skus(), ['s1', 's2']);
  assert.deepEqual(skus(['s4', 's4']), ['s4']);
  // An empty list is still an answer, so the rows aren't asked, although they name s1 and s2 for
  // this photo.
  assert.equal(skus([]), undefined, 'the seller has said that it shows the product in general');
});

test('a depicted quantity is a whole number with its unit', () => {
  assert.deepEqual(depictedOf({}), {});
  assert.deepEqual(depictedOf({ depicted_quantity: 2, depicted_unit: ' 瓶 ' }), {
    depicted_quantity: 2,
    depicted_unit: '瓶',
  });
  // Both halves are needed, text such as '2' isn't converted, a blank unit is empty after
  // trimming, and 17 characters are too many.
  const refused: [unknown, unknown, RegExp][] = [
    [2, undefined, /一起填写/],
    [undefined, '瓶', /一起填写/],
    [0, '瓶', /正整数/],
    [1.5, '瓶', /正整数/],
    ['2', '瓶', /正整数/],
    [2, ' ', /单位/],
    [2, '一'.repeat(17), /单位/],
  ];
  for (const [depicted_quantity, depicted_unit, message] of refused)
    assert.throws(() => depictedOf({ depicted_quantity, depicted_unit }), message);
  assert.throws(() => freezeSources([photo('a', { depicted_quantity: 2 })]), /一起填写/);
});

test('only confirmed, complete photos are used from a frozen list, apart by what they are for', () => {
  // `front` gets its Chinese role after freezing, as a stored record might have it. `doubtful` and
  // `lost` each fail one condition, so three of the five photos are usable.
  const images = [
    { ...frozen('front', { sku_ids: ['s1'] }), role: '产品正面', planning_primary: true },
    frozen('white', { role: '白底图' }),
    frozen('sku', { role: 'SKU图' }),
    { ...frozen('doubtful'), confirmed: false },
    { ...frozen('lost'), path: '' },
  ] as SourceImage[];
  // The attachment `later` must not appear: once there is a frozen list, the attachments aren't
  // read.
  assert.deepEqual(
    sourceImages({ source_images: images, attachments: [photo('later')] }).map(({ id, role }) => [id, role]),
    [
      ['front', 'product_front'],
      ['white', 'white_bg'],
      ['sku', 'sku'],
    ],
  );
  // The photo with role `sku` is in neither group, so three usable photos give one anchor and one
  // style reference.
  const { product_anchor_images, style_reference_images } = imageSnapshots(images);
  assert.deepEqual(product_anchor_images, [{ ...images[0], role: 'product_front' }]);
  assert.deepEqual(style_reference_images, [images[1]]);
});

test('the seller says what photos show', () => {
  const attachments = [
    photo('a', { role: 'style_reference', style_domain: 'hero', depicted_quantity: 2, depicted_unit: '瓶' }),
    photo('b', { asset_id: 'asset-b', depicted_quantity: 2, depicted_unit: '瓶' }),
    photo('c', { role: 'style_reference', style_domain: 'sku' }),
    photo('d'),
  ];
  // The entries name their photo by three different keys. `a` stops being a style reference and
  // loses its domain and its quantity; `c` says nothing of a domain and keeps `sku`. The empty
  // domain of `d` would be refused for a style reference, but isn't looked at for an unused photo.
  const images = [
    { attachment_id: 'a', role: 'product_side', sku_ids: ['s1', 's1'], clear_depicted: true },
    { asset_id: 'asset-b', role: '风格参考', sku_ids: [], style_domain: 'detail' },
    { id: 'c', role: 'style_reference', sku_ids: [], depicted_quantity: 3, depicted_unit: '盒' },
    { id: 'd', role: '不使用', sku_ids: [], style_domain: '' },
  ];
  classify(attachments, { images }, ['s1']);
  // Strict comparison tells a deleted key from one set to undefined, so cleared fields must really
  // be gone.
  assert.deepEqual(attachments, [
    photo('a', { role: 'product_side', sku_ids: ['s1'] }),
    photo('b', {
      asset_id: 'asset-b',
      role: 'style_reference',
      sku_ids: [],
      style_domain: 'detail',
      depicted_quantity: 2,
      depicted_unit: '瓶',
    }),
    photo('c', {
      role: 'style_reference',
      sku_ids: [],
      style_domain: 'sku',
      depicted_quantity: 3,
      depicted_unit: '盒',
    }),
    photo('d', { role: 'unused', sku_ids: [] }),
  ]);
});

test('one wrong statement about photos changes none of them', () => {
  // This valid entry comes first in each list below, so a refusal of the second would show if the
  // first had already been applied.
  const good = { attachment_id: 'a', role: 'product_side', sku_ids: [] };
  const refused: [object | null, RegExp][] = [
    [{ ...good, attachment_id: 'other' }, /必须引用当前已上传图片/],
    [good, /不能重复/],
    [null, /必须引用当前已上传图片/],
    [{ ...good, attachment_id: 'b', role: 'reference' }, /选择产品图/],
    [{ ...good, attachment_id: 'b', sku_ids: [''] }, /sku_ids/],
    [{ ...good, attachment_id: 'b', sku_ids: undefined }, /sku_ids/],
    [{ ...good, attachment_id: 'b', sku_ids: ['s1', 's2'] }, /必须属于当前商品/],
    [{ ...good, attachment_id: 'b', role: 'style_reference', style_domain: 'main' }, /风格参考域/],
    [{ ...good, attachment_id: 'b', depicted_quantity: 2 }, /一起填写/],
  ];
  const attachments = [photo('a'), photo('b')];
  for (const [entry, message] of refused)
    assert.throws(() => classify(attachments, { images: [good, entry] }, ['s1']), message);
  // An empty `images` still counts as the given list, so the valid entry in `source_images`
  // doesn't help.
  assert.throws(() => classify(attachments, { images: [], source_images: [good] }, []), /明确角色/);
  assert.deepEqual(attachments, [photo('a'), photo('b')]);
});

test('an order says which photos it uses, and why not the others', () => {
  const request = (state: ImageOrder['state'], input: ProductionInput): ImageOrder => ({
    id: 'order',
    state,
    input_revision: 3,
    input,
  });
  // `odd` gets its role after freezing, which would have turned an unknown word into `reference`.
  const source_images = [
    frozen('good', { role: 'product_front' }),
    frozen('changed'),
    { ...frozen('doubtful'), confirmed: false },
    { ...frozen('odd'), role: 'odd' } as unknown as SourceImage,
  ];
  const job = {
    id: 'job',
    preparation: {
      attachments: [photo('good'), photo('table', { dimensions: undefined })],
      confirmed: { revision: 4, builder_digest: '', at: '', source_images, ...imageSnapshots(source_images) },
    },
  };
  const open = request('claimed', { source_images });
  // Stands in for a later look at the files, which marks a photo with an `error` but leaves it in
  // the list.
  const looked = sourceImages(open.input).map(image =>
    image.id === 'changed' ? { ...image, error: '图片文件已变化' } : image,
  );
  // Four photos were confirmed, but two are unusable. `good` is the anchor and `changed` has the
  // fallback role `reference`, hence one of each. The error leaves `good` as the one eligible
  // photo.
  assert.deepEqual(imageDiagnostics(job, open, looked), {
    job_id: 'job',
    builder_image_count: 1,
    confirmed_version_image_count: 4,
    product_anchor_image_count: 1,
    style_reference_image_count: 1,
    confirmed_version_id: 'preparation:4',
    execution_bound_version_id: 'preparation:3',
    execution_request_id: 'order',
    request_state: 'claimed',
    eligible_image_count: 1,
    filtered_out_images: [
      { asset_id: 'changed', reason: '图片文件已变化' },
      { asset_id: 'doubtful', reason: 'not_confirmed' },
      { asset_id: 'odd', reason: 'unsupported_role' },
    ],
  });

  // A certificate has dimensions but is dropped as a qualification, so an order without a frozen
  // list reports it as `not_frozen`. Once the order is completed, its state is the reason for both
  // photos.
  const attachments = [photo('good'), photo('certificate', { role: '资质' })];
  const reasons = (state: ImageOrder['state']) =>
    imageDiagnostics(job, request(state, { attachments })).filtered_out_images.map(({ reason }) => reason);
  assert.deepEqual(reasons('pending'), ['not_frozen']);
  assert.deepEqual(reasons('completed'), ['request_not_open:completed', 'request_not_open:completed']);

  // The list of an adopted plan comes before the confirmed one, so the count is 1 and not 4.
  const plan = { adopted: { source_images: [frozen('adopted')] } };
  const adopted = { id: 'job', preparation: { ...job.preparation, operation_plan: plan } };
  assert.equal(imageDiagnostics(adopted).confirmed_version_image_count, 1);
});
