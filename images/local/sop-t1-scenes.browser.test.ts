/*
 * Draws marketing images and finds out from pixel colours and reported regions whether everything
 * stands in its place, then tries which scene records are let in. `planned` writes plain pictures
 * and returns a recipe, sources, facts and a scene record that fit together, and the tests change
 * single parts of these. All tests share one temporary folder, in which `output` is the directory
 * that scenes have to come from.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import sharp from 'sharp';
import type { T1Recipe } from '../../contract/images/marketing-image.ts';
import type { PlanningSource } from '../../contract/images/planned-image.ts';
import { DEFAULT_VISUAL, type Rect } from '../../contract/images/store-styles.ts';
import { testDesktop } from '../../platform/desktop/test-desktop.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { NeedsReviewError } from '../design/needs-review.ts';
import { fact, photo, sku } from '../design/sop-image-director/test-suite.ts';
import { renderT1 } from './sop-marketing-template.ts';
import { resolveSceneRecipe, type SceneRecord } from './sop-t1-scenes.ts';

const { draw } = testDesktop();
/**
 * `output` lies one level down, so a test can put a picture next to it that exists but is outside.
 */
const folder = mkdtempSync(join(tmpdir(), 'vendara-'));
const output = join(folder, 'output');
mkdirSync(output);
after(() => rmSync(folder, { recursive: true, force: true }));

/** A picture of one colour, in a file. Returns its digest. */
async function writePicture(path: string, background: string): Promise<string> {
  // With a single colour, the centre of a region tells which picture is there, however it was
  // scaled or cropped.
  const picture = { width: 400, height: 300, channels: 3, background } as const;
  const bytes = await sharp({ create: picture }).png().toBuffer();
  writeFileSync(path, bytes);
  return bytesDigest(bytes);
}

const FEATURES = '防水、轻便，可折叠';

/** A marketing image whose second card gets a scene. */
async function planned() {
  const sources: PlanningSource[] = [];
  for (const [id, color] of [
    ['main', '#3366cc'],
    ['card-1', '#888888'],
    ['card-2', '#888888'],
    ['card-3', '#888888'],
  ] as const) {
    const path = join(folder, `${id}.png`);
    const role = id === 'main' ? 'product_primary' : 'product_detail';
    sources.push(photo(id, role, { path, sha256: await writePicture(path, color) }));
  }
  // Each text made here names the one fact whose wording contains it.
  const text = (value: string) => ({ text: value, fact_source: { fact_id: 'feature', text: FEATURES } });
  // Only the card with index 1 gets a `generation`; for the others the spread of false adds
  // nothing. Its neighbours keep their photos and show that a scene replaces no more than its own
  // card. The product's photo comes first in `sources`, hence `index + 1`.
  const recipe: T1Recipe = {
    template_id: 'T1',
    version: 1,
    primary_asset_id: 'main',
    title: { text: '收纳箱', fact_source: { fact_id: 'name', text: '收纳箱' } },
    subtitle: text('轻便'),
    footer: text(FEATURES),
    cards: ['防水', '轻便', '可折叠'].map((label, index) => ({
      card_id: `card-${index + 1}`,
      selling_point_id: 'fact:feature',
      asset_id: `card-${index + 1}`,
      asset_sha: sources[index + 1]?.sha256 ?? '',
      label,
      fact_source: text(label).fact_source,
      status: 'ready',
      ...(index === 1 && { generation: { method: 'ai_scene', version: 1 } }),
    })),
  };
  // No photo is green, so green on a card can only come from the scene.
  const sha256 = await writePicture(join(output, 'scene.png'), '#00ff00');
  // A record that passes: the path is relative to `output`, and the review names the digest of
  // this very picture.
  const record: SceneRecord = {
    card_id: 'card-2',
    asset: { path: 'scene.png', sha256 },
    review: { passed: true, anchor_verified: true, asset_sha256: sha256 },
  };
  const facts = [fact('name', '商品名称', '收纳箱'), fact('feature', '特点', FEATURES)];
  return { sources, recipe, record, facts, skus: [sku('s1', '小号')] };
}

test('a finished scene stands on its card, and all texts are below or above the product', async () => {
  const { sources, recipe, record, facts, skus } = await planned();
  const resolved = await resolveSceneRecipe(recipe, [record], sources, output);
  assert.deepEqual(
    resolved.recipe.cards.map(({ asset_id }) => asset_id),
    ['card-1', 'scene-card-card-2', 'card-3'],
  );
  const { bytes, analysis } = await renderT1({ draw, facts, skus, ...resolved });
  // Without alpha there are three bytes for each pixel, which `colorAt` counts on.
  const { data } = await sharp(bytes).removeAlpha().raw().toBuffer({ resolveWithObject: true });
  const colorAt = ({ x, y, width, height }: Rect) => {
    // The row is rounded before it is multiplied; half a row would otherwise shift the point by
    // 512 pixels. A rectangle at (100, 200) of 50 by 20 has its centre at (125, 210), which is
    // pixel 215165.
    const pixel = Math.round(y + height / 2) * 1024 + Math.round(x + width / 2);
    return [...data.subarray(pixel * 3, pixel * 3 + 3)];
  };
  const cards = analysis.card_regions as { photo: Rect; label: Rect }[];
  // These are '#888888' and, below, '#3366cc' as decimal channels.
  const grey = [136, 136, 136];
  assert.deepEqual(
    cards.map(({ photo }) => colorAt(photo)),
    [grey, [0, 255, 0], grey],
  );
  assert.deepEqual(colorAt(analysis.subject_rect), [51, 102, 204]);

  const { title, subtitle, footer } = analysis.regions as Record<string, Rect>;
  // In the order expected from top to bottom. The first card stands for the row of cards.
  const fromTop = [
    title,
    subtitle,
    analysis.subject_rect,
    cards[0]?.photo,
    cards[0]?.label,
    footer,
  ] as Rect[];
  for (const [index, { x, y, width, height }] of fromTop.entries()) {
    assert.ok(x >= 48 && x + width <= 976);
    // Each region has to end before the next one starts. The last one has to end at 976, which
    // leaves the same 48 pixels as at the top.
    assert.ok(y >= 48 && y + height <= (fromTop[index + 1]?.y ?? 976));
  }
});

test('an image whose texts have no room is refused', async () => {
  const { sources, recipe, facts, skus } = await planned();
  const long = '放在床底、衣柜、阳台都合适'.repeat(12);
  const source = { fact_id: 'long', text: long };
  // The long text is a fact as well, so it is refused for its length and not for lacking a source.
  const input = { draw, sources, skus, facts: [...facts, fact('long', '特点', long)] };
  await assert.rejects(
    renderT1({ ...input, recipe: { ...recipe, footer: { text: long, fact_source: source } } }),
    {
      message: 'T1文字无法在安全区域排版',
    },
  );
  // A product that takes up at least 85% of the image leaves too little height for the texts and
  // cards.
  const style_visual = { ...DEFAULT_VISUAL, subject_ratio: { min: 0.85, max: 0.95 } };
  await assert.rejects(renderT1({ ...input, recipe, style_visual }), /店铺风格要求的商品较大/);
});

test('only a reviewed and unchanged picture of the output directory becomes a scene', async () => {
  const { sources, recipe, record } = await planned();
  const { asset, review } = record as Required<SceneRecord>;
  const outside = await writePicture(join(folder, 'outside.png'), '#00ff00');
  // The link itself lies in `output` and its target exists, so only following it shows that the
  // picture is elsewhere.
  symlinkSync(join(folder, 'outside.png'), join(output, 'link.png'));
  // The review gets the same digest as the asset. Such a record counts as reviewed, and the case
  // reaches the checks of path and file.
  const at = (path: string, sha256 = outside): SceneRecord => ({
    ...record,
    asset: { path, sha256 },
    review: { ...review, asset_sha256: sha256 },
  });
  // Two equal records have the right card but the wrong number. The shortened digest belongs to no
  // picture that was reviewed, and the one in capitals shows that digests are compared letter by
  // letter.
  const cases: [reason: string, records: SceneRecord[]][] = [
    ['scene_records_incomplete', []],
    ['scene_records_incomplete', [record, record]],
    ['card_not_selected', [{ ...record, card_id: 'card-1' }]],
    ['scene_not_reviewed', [{ ...record, review: { ...review, anchor_verified: false } }]],
    ['scene_not_reviewed', [{ ...record, review: { ...review, asset_sha256: outside.slice(1) } }]],
    ['scene_asset_path_invalid', [at('../outside.png')]],
    ['scene_asset_path_invalid', [at('link.png')]],
    ['scene_asset_missing', [at('other.png')]],
    ['scene_asset_changed', [at(asset.path, asset.sha256.toUpperCase())]],
  ];
  for (const [reason, records] of cases)
    await assert.rejects(
      resolveSceneRecipe(recipe, records, sources, output),
      error => error instanceof NeedsReviewError && error.analysis.reason === reason,
      reason,
    );

  // An image without scenes can be drawn again when somebody has deleted the directory.
  const cards = recipe.cards.map(({ generation: _scene, ...card }) => card);
  // With no card selected and no record received, the function returns before it looks up the
  // directory, so this must not throw.
  await resolveSceneRecipe({ ...recipe, cards }, [], sources, join(folder, 'deleted'));
});
