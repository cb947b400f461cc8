/*
 * Draws one SVG cup on different backgrounds, puts it through the local image makers and checks
 * the finished pictures by their pixels and by the rectangles in their `analysis`. `cup` supplies
 * the photos, `colorAt` and `redPart` read colours back from a result, and `check` has a report
 * made on it for a given style. The tests share one `draw` from the test desktop and otherwise
 * only constants, so none needs another to run first. Besides photos that must work, they feed in
 * ones that must be refused and compare the error's code or message.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import sharp from 'sharp';
import { DEFAULT_VISUAL, type Rect, type StoreStyleVisual } from '../../contract/images/store-styles.ts';
import { testDesktop } from '../../platform/desktop/test-desktop.ts';
import { bytesDigest } from '../../platform/digest.ts';
import type { DrawnImage } from './drawn-image.ts';
import { canBeCutOut, type SkuPresentation, standardize } from './sop-sku-standardize.ts';
import { applySkuStyle } from './sop-sku-style-v2.ts';
import { standardizeHero } from './sop-standard-hero.ts';
import { inspect, verify } from './sop-store-style-quality.ts';

const { draw } = testDesktop();

/**
 * The side of a finished image in pixels. `redPart` turns pixel numbers into rows and columns with
 * it, so it must match the real width.
 */
const SIZE = 1024;
const GREY: StoreStyleVisual = { ...DEFAULT_VISUAL, background: '#f5f5f5' };
const RED = [200, 30, 40];
const PORCELAIN = [252, 252, 252];

/** A cup with its shadow. The background is any part of an SVG drawing. */
function cup(
  color: number[],
  background = '<rect width="100%" height="100%" fill="#fff"/>',
): Promise<Buffer> {
  // The tests rely on these measures. With its stroke the body spans x 256 to 604 and y 296 to
  // 694, and the handle reaches x 600 + 80 + 15 = 695, so the cup is 439 by 398. Half of the 8
  // pixel stroke covers the fill, which leaves 332 by 382 of plain colour.
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="900" height="900">
    <filter id="soft" x="-50%" y="-200%" width="200%" height="500%"><feGaussianBlur stdDeviation="14"/></filter>
    ${background}
    <ellipse cx="430" cy="690" rx="190" ry="18" opacity="0.35" filter="url(#soft)"/>
    <circle cx="600" cy="500" r="80" fill="none" stroke="rgb(150,150,160)" stroke-width="30"/>
    <rect x="260" y="300" width="340" height="390" rx="30" fill="rgb(${color.join()})" stroke="rgb(150,150,160)" stroke-width="8"/>
  </svg>`;
  return sharp(Buffer.from(drawing)).png().toBuffer();
}

/**
 * The counter begins at y 600, so its edge runs behind the cup and two colours surround it.
 */
const KITCHEN =
  '<rect width="100%" height="100%" fill="#8a6f55"/><rect y="600" width="100%" height="50%" fill="#5d6b73"/>';
/**
 * Darkens from the middle outwards, so no single colour matches the whole background.
 */
const PAPER = `<radialGradient id="light"><stop offset="0" stop-color="#e6e3dc"/><stop offset="1" stop-color="#cfccc5"/>
  </radialGradient><rect width="100%" height="100%" fill="url(#light)"/>`;
/**
 * The stroke is centred on the edge of the drawing, so only its inner 3 pixels show and the
 * outermost pixels are grey instead of white.
 */
const LINE = '<rect width="100%" height="100%" fill="#fff" stroke="#bbb" stroke-width="6"/>';

async function colorAt({ bytes }: Pick<DrawnImage, 'bytes'>, x: number, y: number): Promise<number[]> {
  // Positions are worked out from fractions of a rectangle, but `extract` takes whole pixels only.
  const pixel = sharp(bytes).extract({ left: Math.round(x), top: Math.round(y), width: 1, height: 1 });
  return [...(await pixel.removeAlpha().raw().toBuffer())];
}

/** Where the red cup is, without its handle. */
async function redPart({ bytes }: DrawnImage): Promise<Rect> {
  // Three bytes a pixel once alpha is gone, which is what the `pixel * 3` below counts on.
  const pixels = await sharp(bytes).removeAlpha().raw().toBuffer();
  const isRed = (pixel: number) => isNear([...pixels.subarray(pixel * 3, pixel * 3 + 3)], RED);
  const reds = [...Array(SIZE * SIZE).keys()].filter(isRed);
  // `reds` runs row by row, so its first and last entries give the top and bottom rows, but the
  // columns have to be sorted. The comparison is needed because a plain sort would order numbers
  // as text. Without any red the result is a single pixel at 0, 0.
  const columns = reds.map(pixel => pixel % SIZE).toSorted((a, b) => a - b);
  const x = columns[0] ?? 0;
  const y = Math.floor((reds[0] ?? 0) / SIZE);
  const bottom = Math.floor((reds.at(-1) ?? 0) / SIZE);
  return { x, y, width: (columns.at(-1) ?? 0) + 1 - x, height: bottom + 1 - y };
}

function isNear(found: number[], wanted: number[]): boolean {
  // Three levels a channel allow for scaling and JPEG rounding. PORCELAIN at 252 would still pass
  // for white at 255, so this can't tell those two apart.
  return wanted.every((value, channel) => Math.abs(value - (found[channel] ?? 0)) <= 3);
}

async function check(
  image: Pick<DrawnImage, 'bytes' | 'analysis'>,
  method: string,
  visual: StoreStyleVisual,
) {
  // Returned without `analysis`, so that a test can build the file for `verify` from the same
  // values that the report was made with.
  const context = { bytes: image.bytes, method, visual, profile_digest: 'styles' };
  return { context, report: await inspect({ ...context, analysis: image.analysis }) };
}

test('the standard main image shows the product alone, whatever kind of white it was on', async () => {
  const white = await cup(RED);
  const photos: [name: string, photo: Buffer][] = [
    ['on white', white],
    ['compressed', await sharp(white).jpeg({ quality: 50 }).toBuffer()],
    ['transparent', await cup(RED, '')],
    [
      'on paper, from a phone',
      await sharp(await cup(RED, PAPER))
        .jpeg({ quality: 80 })
        .toBuffer(),
    ],
    ['with a line around it', await cup(RED, LINE)],
    ['of a white cup', await cup(PORCELAIN)],
  ];
  // Leaves no leeway: margins of 0.1 on both sides leave 1 - 0.2 = 0.8, exactly the share that the
  // product must take.
  const large = { ...GREY, subject_ratio: { min: 0.8, max: 0.8 }, safe_margin_ratio: 0.1 };
  // Six photos in two styles make twelve drawings. The cup's own shape is 439 / 398 = 1.10. The
  // whole square photo would give 1 and a cup without its handle 348 / 398 = 0.87, so both fail
  // the limits of 1 and 1.25. The colour is taken at 0.3 of the width, which falls on the body,
  // left of the handle.
  const draws = photos.flatMap(([name, bytes]) =>
    [DEFAULT_VISUAL, large].map(async style_visual => {
      const image = await standardizeHero({ draw, bytes, style_visual });
      const { report } = await check(image, 'local_standard_hero', style_visual);
      assert.ok(report.passed, `${name}: ${JSON.stringify(report)}`);
      const { x, y, width, height } = image.analysis.subject_rect;
      assert.ok(width / height > 1 && width / height < 1.25, `${name}: ${width}x${height}`);
      const body = await colorAt(image, x + width * 0.3, y + height / 2);
      assert.ok(isNear(body, name === 'of a white cup' ? PORCELAIN : RED), `${name}: ${body}`);
    }),
  );
  await Promise.all(draws);
});

test('small things beside a product stay, and a cable on the table leaves it large', async () => {
  // Lies at y 800, well below the cup's bottom at 694, so a seed can only be in the picture if it
  // was kept as a separate thing.
  const seed = (x: number) => `<ellipse cx="${x}" cy="800" rx="9" ry="5" fill="#dcc48e"/>`;
  const scattered = await cup(RED, PAPER + [150, 250, 350, 450, 550, 650, 750].map(seed).join(''));
  const image = await standardizeHero({ draw, bytes: await sharp(scattered).jpeg().toBuffer() });
  const { x, y, width, height } = image.analysis.subject_rect;
  // The lowest tenth of the subject holds seeds and no cup. From y 296 to 805 the subject is 509
  // high, so this strip begins near y 754 of the photo.
  const bottom = { left: x, top: Math.round(y + height * 0.9), width, height: Math.floor(height * 0.1) };
  const { data } = await sharp(image.bytes)
    .extract(bottom)
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  // Every third byte is blue and the one two places before it is red. A seed has 220 - 142 = 78
  // more red than blue and the paper only about 10, so a limit of 40 separates them.
  const seeds = data.filter((blue, place) => place % 3 === 2 && Number(data[place - 2]) - blue > 40).length;
  assert.ok(seeds > 1000, `${seeds} pixels of seeds`);

  // Passed as the background, so everything else around the cup is transparent. It ends at x 320,
  // behind the body, and is therefore joined to the cup.
  const cable = '<rect x="20" y="680" width="300" height="8" fill="#333"/>';
  const { subject_rect } = (await standardizeHero({ draw, bytes: await cup(RED, cable) })).analysis;
  assert.ok(subject_rect.height > 480, `the cup is ${subject_rect.height} high`);
});

test('a photo whose background stays is refused for the standard main image', async () => {
  await assert.rejects(standardizeHero({ draw, bytes: await cup(RED, KITCHEN) }), {
    code: 'needs_review',
    message: /白底或透明背景/,
  });
});

test('a SKU image shows the product large in front of its wall, and anything else as a whole', async () => {
  const presentation = { specification: '红色' };
  // Cuts the square photo to its middle 600 columns without scaling it. The cup from x 256 to 695
  // stays complete.
  const portrait = (photo: Buffer) => sharp(photo).resize(600, 900, { fit: 'cover' }).toBuffer();
  const onWall = await standardize({
    draw,
    bytes: await portrait(await cup(RED, KITCHEN)),
    version: 4,
    presentation,
  });
  // A whole portrait 880 wide would be 1320 high and couldn't fit into 1024, so a frame this wide
  // must show just a part of the photo.
  const { x, width, height } = onWall.analysis.subject_rect;
  assert.ok(width > 880 && height > 800, `the frame has ${width}x${height}`);
  // Measured without the handle, hence the comparison with the 332 by 382 of plain red. A side cut
  // off would change that ratio.
  const red = await redPart(onWall);
  assert.ok(Math.abs(red.width / red.height - 332 / 382) < 0.02, 'nothing of it is cut off');
  assert.ok(red.x > x + 10 && red.height > height / 2, 'it is large');

  // Stripes 25 wide at every 50 pixels cover all 900 columns, so the cup has strong edges right
  // beside it everywhere.
  const shelves = [...Array(18).keys()].map(
    place => `<rect x="${place * 50}" width="25" height="100%" fill="#345"/>`,
  );
  const bytes = await portrait(await cup(RED, KITCHEN + shelves.join('')));
  // The frame keeps the portrait's own ratio of 600 / 900 = 0.67, which shows that nothing was
  // cropped.
  const whole = (await standardize({ draw, bytes, version: 4, presentation })).analysis.subject_rect;
  assert.ok(Math.abs(whole.width / whole.height - 600 / 900) < 0.05);
});

test('a SKU stands in front of its wall when that of another SKU can’t be removed', async () => {
  const [plain, kitchen] = await Promise.all([cup(RED, PAPER), cup(RED, KITCHEN)]);
  // The digest stands for the photo, and the function supplies its bytes when they are asked for.
  const isCutOut = (photo: Buffer) => canBeCutOut(draw, bytesDigest(photo), async () => photo);
  assert.deepEqual([await isCutOut(plain), await isCutOut(kitchen)], [true, false]);
  const presentation = { specification: '红色' };
  // This photo could be cut out, as the assertion above shows, so only `isFramed` keeps its wall.
  const image = await standardize({ draw, bytes: plain, version: 4, presentation, isFramed: true });
  const { x, y, width } = image.analysis.subject_rect;
  // Ten pixels below the top of the frame there is paper, whose red lies between 207 and 230.
  // White would give 255 and the cup's outline 150.
  const [red = 0] = await colorAt(image, x + width / 2, y + 10);
  assert.ok(red > 200 && red < 240, 'the paper is still there');
});

test('a SKU image shows as many pieces as a SKU has, below what it is', async () => {
  const bytes = await cup(RED);
  // Six pieces at two in each photo need 6 / 2 = 3 copies. The spaces around the specification and
  // the source unit must not show in the caption or make the units differ.
  const presentation = {
    specification: ' 红色 ',
    quantity: 6,
    unit: '个',
    source_quantity: 2,
    source_unit: ' 个',
  };
  const image = await standardize({ draw, bytes, version: 3, presentation, style_visual: GREY });
  const { subject_rects, text_measurements, subject_rect } = image.analysis as unknown as {
    subject_rects: { x: number; y: number; width: number; height: number }[];
    text_measurements: { text: string; y: number; height: number }[];
    subject_rect: { y: number };
  };
  assert.equal(subject_rects.length, 3);
  for (const { x, y, width, height } of subject_rects)
    assert.ok(isNear(await colorAt(image, x + width * 0.3, y + height / 2), RED));
  assert.deepEqual(
    text_measurements.map(({ text }) => text),
    ['红色', '每份6个'],
  );
  assert.ok(text_measurements.every(({ y, height }) => y + height < subject_rect.y));
  assert.ok((await check(image, 'local_sku_standardization', GREY)).report.passed);
});

test('what a SKU image can’t show is refused with its reason', async () => {
  const bytes = await cup(RED);
  // Valid as it stands, with 2 / 1 = 2 copies, so each refusal below comes from the one change
  // made to it. A source quantity of 4 gives half a copy, and a quantity of 5 gives five.
  const pieces = { specification: '红色', quantity: 2, unit: '个', source_quantity: 1, source_unit: '个' };
  const refused: [presentation: Partial<SkuPresentation>, message: RegExp][] = [
    [{ specification: ' ' }, /缺少规格文字/],
    [{ specification: '加厚款'.repeat(40) }, /^规格文案超出安全排版范围/],
    [{ quantity: 1.5 }, /^SKU数量必须为正整数/],
    [{ source_unit: '盒' }, /^SKU数量单位必须非空且一致/],
    [{ source_quantity: 4 }, /凑不整/],
    [{ quantity: 5 }, /^SKU数量排版超出安全复制范围/],
  ];
  for (const [change, message] of refused) {
    const presentation = { ...pieces, ...change };
    await assert.rejects(standardize({ draw, bytes, version: 3, presentation }), {
      code: 'needs_review',
      message,
    });
  }
  const frames = await Promise.all([RED, PORCELAIN].map(color => cup(color)));
  // Joins the two cups as frames of one file, which leaves open which of them is the product.
  const animated = await sharp(frames, { join: { animated: true } })
    .webp()
    .toBuffer();
  // The first 2000 bytes keep the PNG header but lose picture data, so the format is recognised
  // and decoding fails.
  for (const [photo, message] of [
    [animated, /^SKU原图编码或动画不可靠/],
    [bytes.subarray(0, 2000), /^SKU原图无法解码/],
  ] as const)
    await assert.rejects(standardize({ draw, bytes: photo, version: 2 }), { code: 'needs_review', message });
  await assert.rejects(standardize({ draw, bytes, version: 5 }), { code: 'needs_review' });
});

test('a SKU image gets a bar in the colour of the style photo, and nothing else changes', async () => {
  const plain = await standardize({
    draw,
    bytes: await cup(RED),
    version: 4,
    presentation: { specification: '红色' },
  });
  const style_bytes = await cup([20, 90, 200], '');
  const style = { draw, bytes: plain.bytes, style_bytes, style_id: 'style' };
  const { bytes, style_palette } = await applySkuStyle({ ...style, style_sha256: bytesDigest(style_bytes) });
  // The style cup has 200 blue to 20 red, while a white or grey page has equal amounts of both.
  const [red = 0, , blue = 0] = await colorAt({ bytes }, 512, 104);
  assert.ok(blue > red + 40);
  const { x, y, width, height } = style_palette.accent_rect;
  const restore = { input: plain.bytes, left: 0, top: 0 };
  // Puts the original pixels back where the bar is. If the result then equals the plain image,
  // nothing outside that rectangle was changed. Raw pixels are compared because the same picture
  // can be encoded in different bytes.
  const bar = await sharp(plain.bytes).extract({ left: x, top: y, width, height }).toBuffer();
  const restored = await sharp(bytes)
    .composite([{ input: bar, left: x, top: y }])
    .removeAlpha()
    .raw()
    .toBuffer();
  assert.ok(restored.equals(await sharp(restore.input).removeAlpha().raw().toBuffer()));
  // A regular expression is matched against the error as text, which is why it begins with the
  // error's name.
  await assert.rejects(
    applySkuStyle({ ...style, style_sha256: 'other' }),
    /^Error: SKU风格图SHA与冻结来源不一致/,
  );
});

test('a report on the style of an image holds only for this image', async () => {
  const image = await standardizeHero({ draw, bytes: await cup(RED) });
  const { context, report } = await check(image, 'local_standard_hero', DEFAULT_VISUAL);
  const file = { ...context, asset_sha256: report.asset_sha256, width: SIZE, height: SIZE };
  // The untouched pair has to pass first, or the refusals below would prove nothing about the
  // changes.
  await verify(report, file);

  // One level darker than pure white and a single pixel in size, so only a check of the real
  // pixels can notice it.
  const spot = { create: { width: 1, height: 1, channels: 3, background: '#fefefe' } } as const;
  const spotted = await sharp(image.bytes)
    .composite([{ input: await sharp(spot).png().toBuffer(), left: 32, top: 0 }])
    .png()
    .toBuffer();
  const shifted = { ...image.analysis.subject_rect, x: image.analysis.subject_rect.x + 3 };
  const forged = { ...report, metrics: { ...report.metrics, rect: shifted } };
  // Carries the digest of its own bytes. The last case gives the report that digest too, so the
  // digests agree and only the measurements are left to differ.
  const spottedFile = { ...file, bytes: spotted, asset_sha256: bytesDigest(spotted) };
  const faults: [Parameters<typeof verify>, message: RegExp][] = [
    [[undefined, file], /还没有按现在的店铺风格检查/],
    [[report, { ...file, profile_digest: 'newer' }], /还没有按现在的店铺风格检查/],
    [[forged, file], /不符合店铺风格/],
    [[report, { ...file, visual: GREY }], /不符合店铺风格/],
    [[{ ...report, asset_sha256: spottedFile.asset_sha256 }, spottedFile], /自报质量与实际像素不一致/],
  ];
  for (const [[claimed, context], message] of faults)
    await assert.rejects(verify(claimed, context), { message });
  await assert.rejects(check(image, 'multi_link', DEFAULT_VISUAL), /仅支持保留真实主体的本地生产线/);
});
