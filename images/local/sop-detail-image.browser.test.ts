/*
 * Plans the detail images of a made-up lamp, has `renderDetail` draw them and checks size,
 * margins, text and the photos used through the pixels and the returned `analysis`. `photo` writes
 * the source pictures into a temporary folder, `lamp` gathers them with facts and SKUs and turns
 * them into recipes, and each test passes those on, often with one part changed. The folder is
 * shared by all tests and removed after the last. The final tests expect refusals, some of them
 * before any page is opened.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import sharp from 'sharp';
import type {
  DetailType,
  ImageFact,
  PlanningSource,
  SlotRecipe,
} from '../../contract/images/planned-image.ts';
import { DEFAULT_VISUAL, type Rect, type StoreStyleVisual } from '../../contract/images/store-styles.ts';
import { testDesktop } from '../../platform/desktop/test-desktop.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { buildDetailPlan } from '../design/sop-detail-template/index.ts';
import { build } from '../design/sop-image-content-v2/index.ts';
import { type DetailInput, renderDetail } from './sop-detail-image.ts';

/**
 * Made when the module loads, because the sources refer to their photos by path and the files must
 * exist while the tests run.
 */
const folder = mkdtempSync(join(tmpdir(), 'vendara-'));
after(() => rmSync(folder, { recursive: true }));
const { draw } = testDesktop();

/** A blue box on white, in a file of its own. */
async function photo(
  id: string,
  role: PlanningSource['role'],
  box: [number, number],
): Promise<PlanningSource> {
  const [width, height] = box;
  const product = { create: { width, height, channels: 3, background: '#2050a0' } } as const;
  // Without a position `composite` centres the box, so one of 700 by 250 leaves 50 pixels of white
  // at the left and right and 275 above and below. A box of 800 by 800 leaves no white at all.
  const bytes = await sharp({ create: { width: 800, height: 800, channels: 3, background: '#ffffff' } })
    .composite([{ input: await sharp(product).png().toBuffer() }])
    .jpeg()
    .toBuffer();
  // The digest below is taken from the same bytes that are written here. A source whose digest
  // differs from its file is refused, as the last test shows.
  const path = join(folder, `${id}.jpg`);
  writeFileSync(path, bytes);
  const dimensions = { width: 800, height: 800 };
  return {
    asset_id: id,
    id,
    role,
    confirmed: true,
    path,
    name: `${id}.jpg`,
    sha256: bytesDigest(bytes),
    dimensions,
  };
}

function fact(field: string, value: unknown): ImageFact {
  // The field doubles as the id, which is how `lamp` finds the fact that a change replaces.
  return { id: field, field, value, status: 'confirmed' };
}

const STEPS = [
  '首次使用先充满电',
  '头带套在头上，拉扣调松紧',
  '感应款：开灯后按感应键，手在灯前10cm内挥一下开/关',
];

/** What the images of a lamp are made from, and the recipe of each. */
async function lamp(changes: ImageFact[] = []) {
  // A fact in `changes` takes the place of the one with the same id. One with an id that isn't in
  // this list has no effect.
  const facts = [
    fact('商品名称', '头灯强光充电超亮头戴式感应夜钓露营夜跑手电筒户外照明灯'),
    fact(
      '特点',
      '小巧轻便戴着不压头，四档灯光随手切换，灯头能上下调，空出两只手干活。'.repeat(5).slice(0, 200),
    ),
    fact('用途', '夜钓'),
    { ...fact('商品细节', '灯头上下可调90°'), structured: { region: null } },
    fact('使用步骤', STEPS),
    fact('材质', 'ABS外壳、铝合金灯杯、弹力织带'),
    fact('包装清单', '头灯1个、Type-C充电线1根'),
    fact('售后', '签收后30天内有质量问题包换'),
  ].map(known => changes.find(({ id }) => id === known.id) ?? known);
  const skus = ['黑色', '橙色', '黑色 两只装'].map((specification, index) => {
    const source = { source_specification: specification, source_quantity: index + 1, source_unit: '个' };
    return { id: `sku-${index}`, code: '', value1: '', value2: '', price: 9, stock: 1, image: '', ...source };
  });
  // The order matters to the tests, which take the main photo as the first source and the close-up
  // as the second.
  const sources = [
    await photo('main', 'product_primary', [700, 250]),
    await photo('close', 'product_detail', [800, 800]),
  ];
  const data = { facts, skus, sources };
  const { items } = buildDetailPlan({ ...data, requested_types: ['D4'], canvas_version: 2 });
  // Keyed by the type in the recipe, or that of the item if it has no recipe. Two items of one
  // type would leave only the later.
  const recipes = new Map(
    items.map(({ detail_type, recipe }) => [recipe?.detail_type ?? detail_type, recipe]),
  );
  // Fails at once for a type without a recipe, so that a test doesn't go on to draw an empty one.
  const recipeOf = (type: DetailType): SlotRecipe => recipes.get(type) ?? assert.fail(`${type} is missing`);
  return { data, recipes: [...recipes.values()], recipeOf };
}

function overlap(a: Rect, b: Rect): boolean {
  // Edges that merely touch don't count: a region ending at 10 and another beginning at 10 are
  // apart.
  return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
}

test('each kind can be read on a phone and shows the product as its store wants it', async () => {
  const { data, recipes } = await lamp();
  assert.equal(recipes.length, 8);
  // The second style has another background and fixed limits for size and margin, so values that
  // ignore the style would show up.
  const styles: StoreStyleVisual[] = [
    DEFAULT_VISUAL,
    {
      ...DEFAULT_VISUAL,
      background: '#f5f5f5',
      subject_ratio: { min: 0.7, max: 0.8 },
      safe_margin_ratio: 0.1,
    },
  ];
  // Eight recipes in two styles make sixteen drawings, all started together and awaited at the
  // end.
  const images = styles.flatMap(style_visual =>
    recipes.map(async recipe => {
      const { bytes, transform, analysis } = await renderDetail({
        ...data,
        draw,
        recipe: recipe ?? {},
        style_visual,
      });
      const what = `${recipe?.detail_type} on ${style_visual.background}`;
      assert.equal(transform.background, style_visual.background);

      const image = sharp(bytes).removeAlpha();
      const { width = 0, height = 0 } = await image.metadata();
      assert.deepEqual([width, height], [750, 900]);
      // Reads only the first two hex digits, so `#f5f5f5` gives 245. That is enough for a grey or
      // white background, where all channels are equal.
      const paper = Number.parseInt(style_visual.background.slice(1, 3), 16);
      // Strips one pixel thick along the four sides. Every value in them must be paper, so nothing
      // drawn may reach the edge. Each strip needs its own clone, since `extract` changes the
      // pipeline it is called on.
      for (const side of [
        { left: 0, top: 0, width, height: 1 },
        { left: 0, top: height - 1, width, height: 1 },
        { left: 0, top: 0, width: 1, height },
        { left: width - 1, top: 0, width: 1, height },
      ])
        assert.ok(
          (await image.clone().extract(side).raw().toBuffer()).every(value => value === paper),
          what,
        );

      const { x, y, width: w, height: h } = analysis.subject_rect;
      const { subject_ratio, safe_margin_ratio } = style_visual;
      // The larger of the two shares counts. A subject 525 wide and 300 high has 525 / 750 = 0.7
      // and 300 / 900 = 0.33, so its ratio is 0.7. The allowance of 0.002 is under two pixels,
      // enough for rounding.
      const ratio = Math.max(w / width, h / height);
      assert.ok(ratio > subject_ratio.min - 0.002 && ratio < subject_ratio.max + 0.002, `${what}: ${ratio}`);
      assert.ok(Math.abs(x + w / 2 - width / 2) <= 2, what);
      // The right side is left out because the check above has already shown that the subject is
      // centred.
      const margin = Math.min(x / width, y / height, (height - y - h) / height);
      assert.ok(margin > safe_margin_ratio - 0.002, what);

      const regions = Object.entries(analysis.regions as Record<string, Rect>);
      for (const [index, [name, region]] of regions.entries()) {
        // Looks only at later regions, so each pair is compared once and no region with itself.
        const others = regions.slice(index + 1).filter(([, other]) => overlap(region, other));
        assert.deepEqual(others, [], `${what}: ${name}`);
        assert.ok(region.x >= 48 && region.x + region.width <= width - 48, `${what}: ${name}`);
      }
      for (const { size } of Object.values(analysis.text_measurements as Record<string, { size: number }>))
        assert.ok(size >= 24, what);
    }),
  );
  await Promise.all(images);
});

test('the table of clothes in twenty sizes and colours has a line for each', async () => {
  const { data } = await lamp();
  const [known] = data.skus;
  assert.ok(known);
  const sizes = ['S（建议90-110斤）', 'M（建议110-125斤）', 'L（建议125-140斤）', 'XL（建议140-160斤）'];
  // Five colours in four sizes give twenty SKUs. They are copies of a known one and differ in id
  // and specification alone.
  const skus = ['雾霾蓝', '燕麦色', '豆沙粉', '墨绿', '藏青'].flatMap(color =>
    sizes.map(size => ({ ...known, id: color + size, source_specification: `${color} ${size}` })),
  );
  const { items } = buildDetailPlan({ ...data, skus });
  const recipe = items.find(image => image.recipe?.detail_type === 'D5')?.recipe;
  assert.ok(recipe);
  const { analysis } = await renderDetail({ ...data, skus, draw, recipe });
  const texts = Object.entries(analysis.text_measurements as Record<string, { lines: string[] }>);
  // Every row must hold exactly one line with the full specification, in the order of the SKUs. A
  // text that wrapped would have two lines and fail.
  const rows = texts.filter(([name]) => name.startsWith('row-'));
  assert.deepEqual(
    rows.map(([, { lines }]) => lines),
    skus.map(({ source_specification }) => [source_specification]),
  );
});

test('an image is drawn from the photos that its plan names', async () => {
  const { data } = await lamp();
  const [style, other] = [
    await photo('style', 'style_reference', [800, 800]),
    await photo('other', 'product_side', [400, 400]),
  ];
  const region = [0.25, 0.25, 0.5, 0.5] as const;
  // Points the fact about the detail at the close-up. The other facts stay as they were.
  const facts = data.facts.map(known =>
    known.field === '商品细节' ? { ...known, structured: { asset_id: 'close', region: [...region] } } : known,
  ) as ImageFact[];
  // Only the detail images get a style photo. The hero and SKU images have none.
  const domain = { asset_ids: ['style'], primary_asset_id: 'style' };
  const none = { asset_ids: [], primary_asset_id: null };
  const context = {
    ...data,
    facts,
    sources: [...data.sources, style, other],
    style_references: { hero: none, detail: domain, sku: none },
  };
  const { images } = build(context);
  const recipeOf = (type: DetailType) =>
    images.find(image => image.detail_type === type)?.recipe ?? assert.fail(type);
  // The digest must be that of the second source, although the main photo comes first in the list.
  const closeUp = await renderDetail({ ...context, draw, recipe: recipeOf('D4') });
  assert.partialDeepStrictEqual(closeUp.analysis, {
    detail_asset_id: 'close',
    source_sha256: data.sources[1]?.sha256,
    style_asset_id: 'style',
  });
  // Names a photo other than the planned one in the recipe, and the drawing has to follow the
  // recipe.
  const chosen = await renderDetail({
    ...context,
    draw,
    recipe: { ...recipeOf('D3'), primary_asset_id: 'other' },
  });
  assert.equal(chosen.analysis.source_sha256, other.sha256);
});

test('says what has to change when there is too little room', async () => {
  // Steps 1 to 9 have 4 + 90 = 94 characters and the later ones 95, so the tenth, which the
  // message names, is the first of the longest.
  const steps = Array.from({ length: 20 }, (_, index) => `第${index + 1}步：${'慢慢来'.repeat(30)}`);
  const { data, recipeOf } = await lamp([fact('使用步骤', steps)]);
  await assert.rejects(renderDetail({ ...data, draw, recipe: recipeOf('D6') }), {
    message: /“第10步：慢慢来.*…”有 95 字，一张图放不下，请写短一些/,
  });
  // Impossible by arithmetic: margins of 0.1 on both sides leave 0.8 of the image, less than the
  // 0.85 that the product must fill at least.
  const style_visual = { ...DEFAULT_VISUAL, subject_ratio: { min: 0.85, max: 0.95 }, safe_margin_ratio: 0.1 };
  await assert.rejects(renderDetail({ ...data, draw, recipe: recipeOf('D3'), style_visual }), {
    message: /店铺风格要求商品占图片的85%以上/,
  });
});

test('draws only what was planned', async () => {
  const { data, recipeOf } = await lamp();
  const scene = recipeOf('D3');
  // The same scene, except that it now calls for a generated background, which the caller has to
  // supply.
  const generated = { ...scene, visual: { ...scene.visual, mode: 'ai_background' } } as SlotRecipe;
  const background = { bytes: Buffer.from('picture'), sha256: bytesDigest(Buffer.from('picture')) };
  const [main, close] = data.sources;
  const other = { ...main, sha256: 'a'.repeat(64) } as PlanningSource;
  // Each entry replaces part of an input that is otherwise in order. The body text `潜水` is in none
  // of the lamp's facts, and the last background carries the digest of another picture.
  const refusals: [reason: string, input: Partial<DetailInput>][] = [
    ['text_not_derived', { recipe: { ...scene, text: { title: '使用场景', body: '潜水' } } }],
    ['style_background', { style_visual: { ...DEFAULT_VISUAL, background: '#000000' as '#ffffff' } }],
    ['source_sha_mismatch', { sources: [other, close ?? other] }],
    ['background_missing', { recipe: generated }],
    ['background_not_allowed', { background }],
    ['background_changed', { recipe: generated, background: { ...background, sha256: main?.sha256 ?? '' } }],
  ];
  // `draw` fails the test if it is called, so each refusal has to come before drawing starts. An
  // unexpected error is thrown on as it is, which keeps its own message visible.
  for (const [reason, input] of refusals)
    await assert.rejects(
      renderDetail({ ...data, draw: () => assert.fail('a page was opened'), recipe: scene, ...input }),
      (error: { analysis?: { reason: string } }) =>
        error.analysis?.reason === reason || assert.fail(error as Error),
    );
});
