/*
 * Measures a finished image against the style of its stores, and later proves that the resulting
 * report still holds. `inspect` decodes the bytes, samples pixels for the background, takes the
 * product's position from the caller and lets `evaluate` turn both into checks. `verify` goes from
 * cheap to costly: it compares the report with what the caller knows of the image, computes the
 * checks again from the reported metrics, and only then measures the bytes anew through `inspect`.
 */
import { isDeepStrictEqual } from 'node:util';
import { DRAWING_METHODS } from '../../contract/images/drawn-images.ts';
import type { Rect, StoreStyleVisual, StyleQualityReport } from '../../contract/images/store-styles.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { nativeImage } from '../../platform/images.ts';
import { refuse } from '../../platform/refusal.ts';
import type { DrawnAnalysis } from './drawn-image.ts';

/** What an image was drawn for, and how. */
interface StyledImage {
  bytes: Buffer;
  /** Of the plan. */
  method: string;
  visual: StoreStyleVisual;
  /** Of the styles that the plan is bound to. */
  profile_digest: string;
}

type Metrics = StyleQualityReport['metrics'];

/** Around the product these have nothing but the background. The value is the height of the texts above it. */
const PLAIN: Readonly<Record<string, number>> = { local_sku_standardization: 112, local_standard_hero: 0 };

/** In pixels. */
const EDGE_STEP = 16;
/**
 * Half a step is left free at the start, so the inner points lie at 16, 48, 80, 112 and so on.
 */
const INNER_STEP = 32;
const MOST_OFF_CENTRE = 2;

/**
 * Part of every report, and `verify` compares whole reports: another wording here makes `verify`
 * refuse the reports that were made before.
 */
const SCOPE = 'canvas_and_primary_geometry; source_facts_require_existing_quality_review';

/** Compares a finished image with the style of its stores. */
export async function inspect({
  bytes,
  analysis,
  method,
  visual,
  profile_digest,
}: StyledImage & { analysis: Pick<DrawnAnalysis, 'subject_rect'> }): Promise<StyleQualityReport> {
  // Only what is drawn here is sure to show the real product.
  if (!DRAWING_METHODS.some(known => known === method))
    throw refuse('店铺风格仅支持保留真实主体的本地生产线');
  const picture = await nativeImage.decode(bytes);
  const { width, height } = picture;
  const rect = analysis.subject_rect;
  const pixels = await picture.pixels();
  // The red pair stands for all three channels, so this works for greys only: '#f5f5f5' gives 245.
  const grey = Number.parseInt(visual.background.slice(1, 3), 16);
  const isBackground = ([x, y]: Point) => {
    // Four bytes for each pixel, row by row: in an image 1000 wide, the point (16, 2) starts at
    // byte 8064.
    const start = (y * width + x) * 4;
    return [grey, grey, grey, 255].every((value, channel) => pixels[start + channel] === value);
  };
  // For a method that `PLAIN` doesn't name, the height is undefined, and `samples` returns the
  // edges alone.
  const isPlain = samples({ width, height, rect }, PLAIN[method]).every(isBackground);
  const metrics: Metrics = { width, height, rect, background: isPlain ? visual.background : 'mismatch' };
  const checks = evaluate(visual, metrics);
  return {
    version: 1,
    profile_digest,
    asset_sha256: bytesDigest(bytes),
    method,
    metrics,
    checks,
    passed: Object.values(checks).every(Boolean),
    scope: SCOPE,
  };
}

/** Fails when an image doesn't deserve its report. */
export async function verify(
  report: StyleQualityReport | undefined,
  {
    width,
    height,
    asset_sha256,
    ...image
  }: StyledImage & { width: number; height: number; asset_sha256: string },
): Promise<void> {
  const { profile_digest, method, visual } = image;
  const isOfImage =
    report?.version === 1 &&
    report.profile_digest === profile_digest &&
    report.asset_sha256 === asset_sha256 &&
    report.method === method &&
    report.metrics?.width === width &&
    report.metrics.height === height;
  if (!isOfImage) throw refuse('图片还没有按现在的店铺风格检查，请重新开始做图');
  // A report that claims to have passed in spite of a failed check gets beyond this line, and the
  // comparison of whole reports below stops it.
  if (!report.passed || !isDeepStrictEqual(report.checks, evaluate(visual, report.metrics)))
    throw refuse('图片不符合店铺风格，请重新开始做图');
  // `inspect` doesn't look for the product itself, so it is handed the reported rectangle. Size,
  // background and digest come from the bytes again.
  const measured = await inspect({ ...image, analysis: { subject_rect: report.metrics.rect } });
  if (!isDeepStrictEqual(measured, report)) throw refuse('店铺风格自报质量与实际像素不一致');
}

type Point = [x: number, y: number];

/** Points that have to show the background: along the edges, and on plain images also around the product. */
function samples({ width, height, rect }: Omit<Metrics, 'background'>, textHeight = height): Point[] {
  const columns = steps(0, width, EDGE_STEP);
  const rows = steps(0, height, EDGE_STEP);
  const inner = steps(INNER_STEP / 2, height - INNER_STEP / 2, INNER_STEP)
    .filter(y => y >= textHeight)
    .flatMap(y => steps(INNER_STEP / 2, width - INNER_STEP / 2, INNER_STEP).map((x): Point => [x, y]));
  const isProduct = ([x, y]: Point) =>
    x >= rect.x && x < rect.x + rect.width && y >= rect.y && y < rect.y + rect.height;
  // Points on the edges count even where the product covers them, so a product that touches the
  // edge there fails the background check.
  return [
    ...columns.flatMap((x): Point[] => [
      [x, 0],
      [x, height - 1],
    ]),
    ...rows.flatMap((y): Point[] => [
      [0, y],
      [width - 1, y],
    ]),
    ...inner.filter(point => !isProduct(point)),
  ];
}

function steps(first: number, end: number, step: number): number[] {
  // The end is left out: from 0 to 40 by 16 gives 0, 16 and 32.
  return Array.from(
    { length: Math.max(0, Math.ceil((end - first) / step)) },
    (_, place) => first + place * step,
  );
}

function evaluate(
  { background, subject_ratio, safe_margin_ratio, lighting }: StoreStyleVisual,
  { width, height, rect, background: measured }: Metrics,
): StyleQualityReport['checks'] {
  if (!isMeasured(rect)) throw refuse('认不出图片里商品的位置，请重新开始做图');
  // One pixel of the longer side is forgiven. At 1024 pixels and a least ratio of 0.6, a product
  // 614 wide still passes and one 613 wide doesn't.
  const pixel = 1 / Math.max(width, height);
  const ratio = Math.max(rect.width / width, rect.height / height);
  const margins = [
    rect.x / width,
    rect.y / height,
    (width - rect.x - rect.width) / width,
    (height - rect.y - rect.height) / height,
  ];
  return {
    canvas_background: measured === background,
    subject_ratio: ratio + pixel >= subject_ratio.min && ratio - pixel <= subject_ratio.max,
    safe_margin: margins.every(margin => margin + pixel >= safe_margin_ratio),
    horizontal_center: Math.abs(rect.x + rect.width / 2 - width / 2) <= MOST_OFF_CENTRE,
    source_lighting: lighting === 'preserve_source',
  };
}

/**
 * A report can come without a rectangle whatever its type says. NaN or a size of zero is refused
 * here before the divisions and comparisons use it.
 */
function isMeasured(rect: Partial<Rect> | undefined): boolean {
  const { x, y, width = 0, height = 0 } = rect ?? {};
  return [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0;
}
