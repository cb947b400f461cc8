import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { T1Card } from '../../contract/images/marketing-image.ts';
import { create, requirement, validate } from './sop-image-lineage.ts';

const [FRONT, SIDE, CARD, OUTPUT] = ['1', '2', '3', '4'].map(digit => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
];
const PHOTOS = [
  { asset_id: 'p1', id: 'p1', sha256: FRONT, role: 'product_front', sku_ids: ['s1', 's2'] },
  { asset_id: 'p2', id: 'p2', sha256: SIDE, role: 'product_side' },
];
/** The same photos as an image plan has them: all images follow the first one. */
const REFERENCES = [
  { id: 'p1', sha256: FRONT, role: 'product_primary', source_role: 'product_front', sku_ids: ['s1', 's2'] },
  { id: 'p2', sha256: SIDE, role: 'product_side', sku_ids: [] },
];

const SHOWN = { fact_id: 'f1', text: '可折叠' };
const PHOTO_CARD: T1Card = {
  card_id: 'c1',
  asset_id: 'p2',
  asset_sha: SIDE,
  status: 'ready',
  selling_point_id: 'fact:f1',
  label: '可折叠',
  fact_source: SHOWN,
};
const RECIPE = { version: 1, cards: [PHOTO_CARD] };
/** An image with two cards: one shows a photo, the other one a picture that was made for it. */
const ASSET = {
  sha256: OUTPUT,
  source: 'local_t1_template',
  source_asset_id: 'p1',
  source_sha256: FRONT,
  recipe: RECIPE,
  transform: { version: 1 },
  card_sources: [
    { card_id: 'c1', asset_id: 'p2', asset_sha: SIDE },
    { card_id: 'c2', asset_id: 'scene-card-c2', asset_sha: CARD },
  ],
  scene_card_receipts: [{ card_id: 'c2', id: 'm1--scene--c2', asset_sha: CARD }],
};

const withLineage = (asset: typeof ASSET) => ({
  ...asset,
  lineage: create({ reference_ids: ['p1'], recipe: RECIPE }, asset, REFERENCES),
});

test('an image leads back to the photos of its order, whoever has made it', () => {
  const drawn = withLineage(ASSET);
  assert.deepEqual(
    validate(drawn, PHOTOS).source_refs.map(({ id }) => id),
    ['p1', 'p2'],
  );
  assert.deepEqual(requirement({ source_images: PHOTOS }).frozen_source_refs, drawn.lineage.source_refs);

  const paid = { sha256: OUTPUT, source: 'provider_full_edit' };
  const attempt = { id: 'a1', body_hash: 'b', input_images: [{ asset_id: 'p1' }, { asset_id: 'gone' }] };
  const lineage = create({ attempt, content_digest: 'd', task_id: 't1' }, paid, REFERENCES);
  const { renderer_id, attempt: call } = validate({ ...paid, lineage }, PHOTOS);
  assert.equal(renderer_id, 'provider-output-normalizer');
  assert.deepEqual(call, { id: 'a1', body_hash: 'b', task_id: 't1', provider_request_id: null });

  const sku = {
    sha256: OUTPUT,
    source: 'local_sku_standardization',
    transform: { style_palette_version: 2 },
  };
  const styled = create({ reference_ids: ['p1'] }, sku, REFERENCES);
  assert.equal(styled.renderer_id, 'sop-local-sku-standardizer-style');
  assert.throws(() => validate({ ...sku, transform: {}, lineage: styled }, PHOTOS), /制作方式/);
});

test('an image that was made from anything else is refused', () => {
  const drawn = withLineage(ASSET);
  const { lineage } = drawn;
  const [front] = PHOTOS;
  const cases: [asset: object, photos: object[], message: RegExp][] = [
    [{ lineage: undefined }, PHOTOS, /缺少lineage/],
    [{ lineage: { ...lineage, source_refs: [] } }, PHOTOS, /不完整/],
    [{ sha256: CARD }, PHOTOS, /图片文件不一致/],
    [{}, [front], /来源或SHA/],
    [{}, [{ ...front, sha256: SIDE }, PHOTOS[1]], /来源或SHA/],
    [{}, [{ ...front, sku_ids: ['s2', 's1'] }, PHOTOS[1]], /来源或SHA/],
    [{ source_sha256: SIDE }, PHOTOS, /主体来源/],
    [{ scene_card_receipts: [] }, PHOTOS, /卡片来源/],
    [{ recipe: { version: 2 } }, PHOTOS, /配方摘要/],
    [{ transform: { version: 2 } }, PHOTOS, /处理记录/],
    [{ background_sha256: CARD }, PHOTOS, /组件引用/],
  ] as never;
  for (const [changes, photos, message] of cases)
    assert.throws(() => validate({ ...drawn, ...changes }, photos), message);
});
