/*
 * Draws one M2 slot: it checks the slot against its evidence, reads the photos, hands them with
 * the texts to the page, and returns the picture with a record of what went into it. Two photos
 * play a part, the one that is shown and the one that the colours come from, and they can be the
 * same. The slot is checked before a file is read, and a photo that can't be had stops the
 * drawing.
 */
import {
  type ImageSlot,
  type PlanningSource,
  type StyleReferences,
  stylePhotoId,
} from '../../contract/images/planned-image.ts';
import { SQUARE } from '../../contract/images/sizes.ts';
import { DEFAULT_VISUAL, type StoreStyleVisual } from '../../contract/images/store-styles.ts';
import { bytesDigest, readUnchanged } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { type EvidenceData, validateSlot } from '../design/sop-image-content-v2/index.ts';
import { type Draw, type DrawnImage, drawPage, photoForPage } from './drawn-image.ts';
import type { MarketingDrawing } from './pages/marketing-one-claim.page.ts';
import { validateVisual } from './sop-store-style.ts';

/**
 * What isn't used by name, style_references included, stays together as the context that
 * validateSlot gets.
 */
interface M2Input extends EvidenceData {
  draw: Draw;
  slot: ImageSlot;
  style_references?: StyleReferences | null;
  /** Of the stores that the image is for. */
  style_visual?: StoreStyleVisual;
}

/** A photo of a detail is shown as it is: the product goes on beyond it, so it can't be cut out. */
const WHOLE: NonNullable<MarketingDrawing['crop']> = [0, 0, 1, 1];

const MESSAGES = {
  text_overflow: '营销主图排版失败：文字太长，图上放不下，请换一条短一些的',
  layout_overlap:
    '营销主图排版失败：店铺风格要求的商品较大，放不下这条文字，请换短一些的文字，或调小店铺风格的商品占比',
};

/** A marketing image: the product, its name, and one thing that speaks for it. */
export async function renderM2({ draw, slot, style_visual, ...context }: M2Input): Promise<DrawnImage> {
  validateSlot(slot, context);
  const { recipe = {}, order } = slot;
  const { primary_asset_id, detail_asset_id, detail_region, text = { title: '', body: '' } } = recipe;
  const find = (id?: string | null) => context.sources?.find(({ asset_id }) => asset_id === id);
  const primary = find(primary_asset_id);
  // The detail photo takes the place of the primary one when the recipe names it.
  const subject = find(detail_asset_id) ?? primary;
  const model = find(stylePhotoId(context.style_references?.hero));
  const style = validateVisual(style_visual ?? DEFAULT_VISUAL);
  // Without a style photo the colours come from the primary photo, not from the detail, so a
  // close-up keeps the product's colours.
  const [photo, colors] = await Promise.all([readPhoto(subject), readPhoto(model ?? primary)]);

  // The crop has three cases: a region such as [0.5, 0, 0.5, 1] is passed on, a detail photo
  // without one is shown whole, and for the primary photo it stays undefined.
  const argument: MarketingDrawing = {
    photo: await photoForPage(photo),
    crop: detail_region ?? (detail_asset_id ? WHOLE : undefined),
    colors: await photoForPage(colors, 'colors'),
    style,
    number: order,
    ...text,
  };
  const page = new URL('./pages/marketing-one-claim.page.ts', import.meta.url);
  const { picture, measures } = await drawPage(draw, { page, ...SQUARE, argument, messages: MESSAGES });
  return {
    bytes: picture,
    transform: {
      version: 2,
      template_id: 'M2',
      image_type: 'marketing_hero',
      ...SQUARE,
      background: style.background,
      text_policy: 'render_confirmed_facts',
      source_crop: detail_region ?? null,
      provider_generation_calls: 0,
    },
    analysis: {
      decision: 'accepted',
      template_id: 'M2',
      canvas_size: SQUARE,
      ...(measures as Pick<DrawnImage['analysis'], 'subject_rect'>),
      source_asset_id: subject?.asset_id,
      source_sha256: subject?.sha256,
      style_asset_id: model?.asset_id ?? null,
      style_sha256: model?.sha256 ?? null,
      style_used: model !== undefined,
      output_sha256: bytesDigest(picture),
    },
  };
}

async function readPhoto(source: PlanningSource | undefined): Promise<Buffer> {
  // Also covers a source that wasn't found, so callers can pass the result of a failed lookup.
  if (!source?.path) throw refuse('营销主图用的照片已经删除，请重新选择照片');
  const photo = await readUnchanged(source.path, source.sha256);
  if (!photo) throw refuse(`照片“${source.name}”已更换或被删除，请重新选择照片`);
  return photo;
}
