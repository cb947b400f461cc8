/*
 * Draws one typed detail image of a listing and returns its bytes together with records of how it
 * was made. The recipe's texts, its planned form and the background colour are dealt with before
 * any file is read. Then the photos and the optional background are loaded and compared with their
 * expected digests, converted for the page and handed to the given draw function. The digests of
 * what went into the picture and the measures from the page end up in the analysis. Problems found
 * here are thrown through needsReview, with a code and a message for the seller.
 */
import {
  type ImageSlot,
  type PlanningSource,
  type SlotRecipe,
  stylePhotoId,
} from '../../contract/images/planned-image.ts';
import { DEFAULT_VISUAL, type Rect, type StoreStyleVisual } from '../../contract/images/store-styles.ts';
import { bytesDigest, currentDigest, readUnchanged } from '../../platform/digest.ts';
import { type DetailContext, textForDetail, validateDetail } from '../design/sop-detail-template/index.ts';
import { imageOf } from '../design/sop-detail-template/plan.ts';
import { needsReview } from '../design/sop-detail-template/texts.ts';
import { referencesOf } from '../design/sop-image-content-v2/one-image.ts';
import { type Draw, type DrawnImage, drawPage, photoForPage } from './drawn-image.ts';
import type { DetailDrawing } from './pages/details.page.ts';

/**
 * renderDetail takes off exactly the fields declared here, and what remains is the context that
 * validateDetail receives.
 */
export interface DetailInput extends DetailContext {
  draw: Draw;
  recipe: SlotRecipe;
  /** Its place among the detail images, from 1. */
  number?: number;
  /** A generated picture behind the product, without the product. Only an image that shows a use can have one. */
  background?: DetailBackground | null;
  /** Of the stores that the image is for. */
  style_visual?: StoreStyleVisual;
}

/**
 * Bytes or a path, and readBackground compares the digest with either.
 */
type DetailBackground = { sha256: string } & ({ bytes: Buffer } | { path: string });

/** Texts keep this distance from the edge of the image. */
const SAFE_MARGIN = 48;

/** A detail image of a listing, with texts that the product's current data still support. */
export async function renderDetail(input: DetailInput): Promise<DrawnImage> {
  const { draw, recipe, number = 1, background, style_visual, ...context } = input;
  const { sources = [], style_references } = context;
  // The return value isn't used; the texts that are drawn come from recipe.text.
  textForDetail(recipe);
  const image = orderedImage(recipe, sources);
  validateDetail(image, context);
  const { detail_type = 'D1', text = { title: '', body: '' }, structured, detail_region } = recipe;
  const style = { ...DEFAULT_VISUAL, ...style_visual };
  // An exact comparison, so "#FFFFFF" and "#fff" are refused as well.
  if (style.background !== '#ffffff' && style.background !== '#f5f5f5')
    throw needsReview('style_background', '店铺风格的背景只能是白色或浅灰色');

  const find = (id?: string | null) => sources.find(({ asset_id }) => asset_id === id);
  const primary = find(recipe.primary_asset_id);
  // A D4 whose detail photo isn't among the sources falls back to the primary photo, without a
  // crop and without the detail fields in the analysis.
  const closeUp = detail_type === 'D4' ? find(recipe.detail_asset_id) : undefined;
  const shown = closeUp ?? primary;
  const model = recipe.content_version === 2 ? find(stylePhotoId(style_references?.detail)) : undefined;
  // The colours need a readable photo too: if theirs is missing or changed, no image is made, even
  // when the shown photo is fine.
  const [photo, colors, behind] = await Promise.all([
    readPhoto(shown),
    readPhoto(model ?? colorPhoto(sources) ?? primary),
    readBackground(recipe, background),
  ]);

  const { width, height } = image;
  // Only a close-up has a crop, and it gets [0, 0, 1, 1] when the recipe names no region.
  const argument: DetailDrawing = {
    type: detail_type,
    number,
    height,
    ...text,
    rows: structured && 'rows' in structured ? structured.rows : undefined,
    photo: await photoForPage(photo),
    colors: await photoForPage(colors, 'colors'),
    background: behind && (await photoForPage(behind)),
    crop: closeUp && (detail_region ?? [0, 0, 1, 1]),
    style,
  };
  // Relative to this module, so the working directory doesn't matter.
  const page = new URL('./pages/details.page.ts', import.meta.url);
  const { picture, measures } = await drawPage(draw, { page, width, height, argument });
  // Goes into both records. The keys are absent, not empty, when no store style was given or no
  // style photo was found.
  const used = {
    ...(style_visual && { canvas_background: style.background }),
    ...(model && { style_asset_id: model.asset_id, style_sha256: model.sha256 }),
  };
  // source_sha256 belongs to the photo that is shown. For a close-up that is the detail photo, and
  // the primary one moves to primary_source_sha256.
  return {
    bytes: picture,
    transform: {
      version: recipe.canvas_version === 2 ? 2 : 1,
      image_type: 'typed_detail',
      detail_type,
      width,
      height,
      // Also around a generated picture.
      background: style.background,
      text_policy: 'render_confirmed_facts',
      provider_generation_calls: 0,
      ...used,
    },
    analysis: {
      decision: 'accepted',
      detail_type,
      canvas_size: { width, height },
      safe_margin: SAFE_MARGIN,
      background: behind ? 'provided' : style.background,
      ...(measures as { subject_rect: Rect }),
      source_sha256: shown?.sha256,
      ...used,
      ...(closeUp && {
        primary_source_sha256: primary?.sha256,
        detail_asset_id: closeUp.asset_id,
        detail_asset_sha256: closeUp.sha256,
        detail_fact_id: recipe.detail_fact_id,
      }),
      output_sha256: bytesDigest(picture),
      source_alpha_policy: 'preserve_native_png',
      semantic_segmentation: false,
    },
  };
}

/** The image as it was planned. The seller may have chosen its photo, which was checked when the image was ordered. */
function orderedImage(recipe: SlotRecipe, sources: PlanningSource[]): ImageSlot {
  // An id that no source has gives empty source_refs here and no error.
  const chosen = sources.filter(({ asset_id }) => asset_id === recipe.primary_asset_id);
  return {
    ...imageOf(recipe),
    detail_type: recipe.detail_type,
    reference_ids: referencesOf(recipe),
    material_binding_version: 1,
    source_refs: chosen.map(({ asset_id, sha256 }) => ({
      kind: 'asset',
      id: asset_id,
      revision: 1,
      digest: sha256,
    })),
  };
}

/** All images have their colours from the same photo, also when the seller has chosen another one for some of them. */
export function colorPhoto(sources: PlanningSource[]): PlanningSource | undefined {
  // The mark from planning wins over the role. Without either, renderDetail takes the primary
  // photo of the image.
  return (
    sources.find(({ planning_primary }) => planning_primary) ??
    sources.find(({ role }) => role === 'product_primary')
  );
}

async function readPhoto(source: PlanningSource | undefined): Promise<Buffer> {
  if (!source?.path) throw needsReview('source_missing', '这张图用的照片已经删除');
  const { asset_id, path, sha256, name } = source;
  // Without bytes, the file is hashed once more, just so that the error can tell the expected
  // digest from the actual one.
  const bytes = await readUnchanged(path, sha256);
  if (bytes) return bytes;
  throw needsReview('source_sha_mismatch', `照片“${name}”已更换或被删除，请重新选择照片`, {
    source_id: asset_id,
    expected: sha256,
    actual: await currentDigest(path),
  });
}

async function readBackground(
  { detail_type, visual }: SlotRecipe,
  background: DetailInput['background'],
): Promise<Buffer | undefined> {
  // Wanted and given must agree: a missing background is refused, and so is one that this image
  // can't use, instead of being silently ignored.
  const isWanted = detail_type === 'D3' && visual?.mode === 'ai_background';
  if (!background) {
    if (isWanted) throw needsReview('background_missing', '这张图的背景还没有生成');
    return undefined;
  }
  if (!isWanted) throw needsReview('background_not_allowed', '这张图不使用生成的背景');
  const { sha256 } = background;
  const bytes = 'bytes' in background ? background.bytes : await readUnchanged(background.path, sha256);
  // Bytes that were handed over directly haven't been compared with their digest until here.
  if (!bytes || bytesDigest(bytes) !== sha256)
    throw needsReview('background_changed', '生成的背景已变化，请重新生成');
  return bytes;
}
