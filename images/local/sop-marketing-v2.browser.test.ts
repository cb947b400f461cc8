/*
 * Draws M2 marketing images through the test desktop and judges them by their pixels and reported
 * measures. Photos are made from flat SVG shapes and saved as PNG files in a temporary folder that
 * the tests share and that is removed at the end. A product's facts and photos go through build to
 * get slots, and renderM2 draws the first few of these. Because the shapes have plain, distinct
 * colours, a single pixel tells which photo, or which part of it, was used.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import sharp from 'sharp';
import type { PlanningSource } from '../../contract/images/planned-image.ts';
import { DEFAULT_VISUAL, type Rect, type StoreStyleVisual } from '../../contract/images/store-styles.ts';
import { testDesktop } from '../../platform/desktop/test-desktop.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { build, type ContentInput } from '../design/sop-image-content-v2/index.ts';
import { fact, photo, sku } from '../design/sop-image-director/test-suite.ts';
import type { DrawnImage } from './drawn-image.ts';
import { renderM2 } from './sop-marketing-v2.ts';

const { draw } = testDesktop();
const folder = mkdtempSync(join(tmpdir(), 'vendara-'));
after(() => rmSync(folder, { recursive: true, force: true }));

/**
 * pixelsOf uses this as the row length, so it must equal the width of the drawn images.
 */
const SIZE = 1024;
/**
 * Red is the strongest channel here and green in the next one. The colour test relies on that
 * difference.
 */
const PINK = [230, 20, 140];
const GREEN = [20, 170, 60];

/** A drawn photo of the product, in a file. */
async function photoOf(id: string, role: PlanningSource['role'], shapes: string): Promise<PlanningSource> {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="800" height="800">${shapes}</svg>`;
  const bytes = await sharp(Buffer.from(drawing)).png().toBuffer();
  // Part of the digest is in the name, so products built with the same photo id but other shapes
  // don't overwrite each other's files.
  const path = join(folder, `${id}-${bytesDigest(bytes).slice(0, 8)}.png`);
  writeFileSync(path, bytes);
  return photo(id, role, { path, sha256: bytesDigest(bytes) });
}

function box(color: number[], x: number, y: number, width: number, height: number): string {
  return `<rect x="${x}" y="${y}" width="${width}" height="${height}" fill="rgb(${color.join()})"/>`;
}

/**
 * One plain backdrop and one of two coloured bands, for photos with and without a uniform
 * background.
 */
const WHITE = box([255, 255, 255], 0, 0, 800, 800);
const KITCHEN = box([150, 120, 90], 0, 0, 800, 500) + box([90, 100, 110], 0, 500, 800, 300);

/** A product with eight marketing images. The second one shows the right half of a photo, which is green. */
async function product(shapes: string): Promise<ContentInput & { sources: PlanningSource[] }> {
  // The lengths range from two characters to 194 (12 times 16, plus 2), so that the layout meets
  // both very short and very long texts.
  const claims = [
    '低噪音',
    '封得牢，不翘边',
    '水性胶',
    '断面整齐，一撕就开，冬天也不发脆，纸箱堆叠三个月不开胶',
    '加厚',
    `${'耐高温、耐低温、不留胶、不伤手，'.repeat(12)}好用`,
  ];
  // The region of the fact "edge" is in fractions of the photo: from 0.5 with a width of 0.5,
  // which in 800 pixels is columns 400 to 799. Each selling point refers to its claim's fact by
  // index.
  return {
    facts: [
      fact('name', '商品名称', '透明封箱胶带快递打包宽胶布大卷整箱批发胶纸封口胶'),
      fact('use', '用途', '纸箱封口'),
      fact('edge', '商品细节', '断面整齐', { structured: { asset_id: 'close', region: [0.5, 0, 0.5, 1] } }),
      ...claims.map((claim, index) => fact(`claim-${index}`, '特点', claim)),
    ],
    skus: [sku('s1', '45mm')],
    sources: [
      await photoOf('main', 'product_primary', shapes),
      await photoOf('close', 'product_detail', box(PINK, 0, 0, 400, 800) + box(GREEN, 400, 0, 400, 800)),
      await photoOf('green', 'style_reference', box(GREEN, 0, 0, 800, 800)),
    ],
    selling_points: claims.map((text, index) => ({ id: `p${index}`, text, fact_ids: [`claim-${index}`] })),
  };
}

async function drawFirst(
  count: number,
  input: ContentInput,
  style_visual?: StoreStyleVisual,
): Promise<DrawnImage[]> {
  const { images, style_references } = build(input);
  const slots = images.filter(({ recipe }) => recipe?.template_id === 'M2').slice(0, count);
  // slice returns fewer slots without complaint, so a plan with too few images would otherwise let
  // the tests pass on less than they ask for.
  assert.equal(slots.length, count);
  return Promise.all(slots.map(slot => renderM2({ ...input, draw, slot, style_references, style_visual })));
}

/** The colour of each pixel. */
async function pixelsOf({ bytes }: DrawnImage): Promise<(x: number, y: number) => number[]> {
  const { data } = await sharp(bytes).removeAlpha().raw().toBuffer({ resolveWithObject: true });
  // Without alpha a pixel takes three bytes: pixel (2, 1) starts at (1024 + 2) * 3 = 3078.
  return (x, y) => [...data.subarray((y * SIZE + x) * 3, (y * SIZE + x) * 3 + 3)];
}

function overlap(a: Rect, b: Rect): boolean {
  // The comparisons are strict, so boxes that merely touch don't overlap: one that ends at 10 and
  // one that starts at 10 are apart.
  return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
}

/** What stores and shoppers expect of each image. */
async function checkImage(image: DrawnImage, style: StoreStyleVisual): Promise<void> {
  const colorAt = await pixelsOf(image);
  // Knows just the two backgrounds used in these tests; any value but white is taken as #f5f5f5,
  // which is 245 per channel.
  const background = style.background === '#ffffff' ? [255, 255, 255] : [245, 245, 245];
  // Walks all four edges at once. The match is exact, so even a faint trace of the drawing at the
  // border fails.
  for (let place = 0; place < SIZE; place += 1)
    for (const [x, y] of [
      [place, 0],
      [place, SIZE - 1],
      [0, place],
      [SIZE - 1, place],
    ] as const)
      assert.deepEqual(colorAt(x, y), background, `${x}, ${y}`);

  const { subject_rect: place, text_measurements } = image.analysis;
  const { x, y, width, height } = place;
  // Only the horizontal centre is checked, with two pixels of tolerance for rounding.
  assert.ok(Math.abs(x + width / 2 - SIZE / 2) <= 2, 'in the middle');
  // The longer side counts. With the grey style's 0.3 to 0.5 it must be between 307.2 and 512
  // pixels.
  const share = Math.max(width, height) / SIZE;
  assert.ok(share >= style.subject_ratio.min && share <= style.subject_ratio.max, `${share} of the image`);
  const free = Math.min(x, y, SIZE - x - width, SIZE - y - height) / SIZE;
  assert.ok(free >= style.safe_margin_ratio, `${free} is free`);

  const texts = text_measurements as (Rect & { text: string })[];
  const all = [place, ...texts];
  for (const [index, text] of texts.entries()) {
    // 976 is 1024 less the margin of 48.
    const isInside =
      text.x >= 48 && text.y >= 48 && text.x + text.width <= 976 && text.y + text.height <= 976;
    assert.ok(isInside, text.text);
    // The product is at index 0 of the list, so text i is at i + 1. The slice ends just before the
    // text itself, and each pair is compared once.
    assert.ok(!all.slice(0, index + 1).some(other => overlap(text, other)), text.text);
  }
}

test('on every image the product and its texts have their places, whatever the photo', async () => {
  const grey: StoreStyleVisual = {
    ...DEFAULT_VISUAL,
    background: '#f5f5f5',
    subject_ratio: { min: 0.3, max: 0.5 },
    safe_margin_ratio: 0.1,
  };
  // A wide product on white, a tall one on a transparent ground since nothing is drawn behind it,
  // and one in front of a background that isn't uniform.
  const photos: [shapes: string, style?: StoreStyleVisual][] = [
    [WHITE + box(PINK, 20, 370, 760, 60)],
    [box(PINK, 370, 20, 60, 760), grey],
    [KITCHEN + box(PINK, 200, 250, 400, 300)],
  ];
  for (const [shapes, style] of photos) {
    const images = await drawFirst(8, await product(shapes), style);
    for (const image of images) await checkImage(image, style ?? DEFAULT_VISUAL);
    // Eight different digests mean that no two of the images are the same picture.
    assert.equal(new Set(images.map(({ analysis }) => analysis.output_sha256)).size, 8);
  }
});

test('the product is where the image says, and a close-up shows only its part of the photo', async () => {
  const [whole, part] = await drawFirst(2, await product(WHITE + box(PINK, 200, 250, 400, 300)));
  for (const [image, color] of [
    [whole, PINK],
    [part, GREEN],
  ] as const) {
    assert.ok(image);
    const { x, y, width, height } = image.analysis.subject_rect;
    const colorAt = await pixelsOf(image);
    // Keeps the nine sample points off the outline, where scaling may blend the colours.
    const inner = 12;
    for (const across of [x + inner, x + width / 2, x + width - inner])
      for (const down of [y + inner, y + height / 2, y + height - inner])
        assert.deepEqual(colorAt(Math.round(across), Math.round(down)), color);
  }
  assert.deepEqual(part?.transform.source_crop, [0.5, 0, 0.5, 1]);
  assert.equal(part?.analysis.source_asset_id, 'close');
});

test('the colours come from the chosen style photo, else from the product', async () => {
  const input = await product(WHITE + box(PINK, 200, 250, 400, 300));
  const chosen = { asset_ids: ['green'], primary_asset_id: 'green' };
  const none = { asset_ids: [], primary_asset_id: null };
  const strongest = async (hero: typeof none | typeof chosen) => {
    const [image] = await drawFirst(1, { ...input, style_references: { hero, detail: none, sku: none } });
    assert.ok(image);
    // Row 40 is above the 48 pixels that checkImage keeps free of text, so the sample isn't taken
    // from a letter. The index of the strongest channel is compared rather than the exact colour.
    const color = (await pixelsOf(image))(SIZE / 2, 40);
    return [color.indexOf(Math.max(...color)), image.analysis.style_asset_id];
  };
  assert.deepEqual(await strongest(chosen), [1, 'green']);
  assert.deepEqual(await strongest(none), [0, null]);
});

test('an image is refused when its photo has changed, and when its text leaves too little room', async () => {
  const input = await product(WHITE + box(PINK, 200, 200, 400, 400));
  // A square product must fill at least 0.85 of 1024, about 870 pixels, which leaves about 154 for
  // both margins and the text.
  const large = { ...DEFAULT_VISUAL, subject_ratio: { min: 0.85, max: 0.95 } };
  await assert.rejects(drawFirst(8, input, large), /营销主图排版失败：店铺风格要求的商品较大/);
  // Has to come last, because it spoils the main photo that the step before still needs. The
  // source keeps its old digest, so the file no longer matches it.
  writeFileSync(input.sources[0]?.path ?? '', 'another photo');
  await assert.rejects(drawFirst(1, input), /照片“main.jpg”已更换或被删除/);
});
