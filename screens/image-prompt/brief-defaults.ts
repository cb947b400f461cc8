import {
  asksFor,
  type BriefMode,
  IMAGE_FILE_FORMATS,
  type ImagePromptSettings,
  LEFT_OPEN,
  type LocalPromptJob,
  SAME_AS_MAIN,
  type SavedBriefs,
  STYLE_LEFT_OPEN,
} from '../../contract/images/image-prompt-form.ts';
import { plannedImages } from '../../contract/images/plan-draft.ts';
import { type ImageKind, isWaiting } from '../../contract/images/planned-image.ts';
import { DETAIL, SQUARE } from '../../contract/images/sizes.ts';
import type { PlannedJob } from '../plan/open-product/index.ts';
import { currentCopyValue } from '../plan/sections/texts/current-text.ts';

/** What a brief is about: a planned product, or a draft that stands nowhere else. */
export type BriefJob = LocalPromptJob | PlannedJob;

type SavedBrief = Partial<ImagePromptSettings>;

/** When nothing is planned yet */
const USUAL_MAIN_IMAGES = 10;

export function isOwnDraft(job: BriefJob): job is LocalPromptJob {
  return 'local' in job;
}

/** What is known of the product already. Whoever draws decides what is left open. */
export function imageBriefDefaults(job: BriefJob, mode: BriefMode = 'main'): ImagePromptSettings {
  const planned = isOwnDraft(job) ? [] : (plannedImages(job).images ?? []).filter(image => !isWaiting(image));
  const count = (kind: ImageKind) => planned.filter(image => image.kind === kind).length;
  return {
    entry_mode: mode,
    form_version: 2,
    include_detail: asksFor('detail', mode),
    name: job.preparation.name ?? '',
    benefits: benefitsOf(job),
    // The instruction has the product's SKUs by itself. A copy of them would stay as it is when they change.
    specifications: '',
    contents: '',
    usage: '',
    problem: '',
    appearance: '',
    audience: '',
    restrictions: '',
    platform: '拼多多',
    format: IMAGE_FILE_FORMATS[0],
    style: STYLE_LEFT_OPEN,
    main_count: asksFor('main', mode) ? count('main') || USUAL_MAIN_IMAGES : 0,
    width: SQUARE.width,
    height: SQUARE.width,
    sku_count: asksFor('sku', mode) ? 1 : 0,
    sku_width: SQUARE.width,
    sku_height: SQUARE.width,
    sets: 1,
    detail_width: DETAIL.width,
    detail_height: DETAIL.height * (count('detail') || 1),
    // A listing takes the parts of the long image.
    slice_height: DETAIL.height,
    color: '',
    sku_color: SAME_AS_MAIN,
    common_color: false,
    common_layout: false,
    display_types: [LEFT_OPEN],
    stagger: [LEFT_OPEN],
    angles: [LEFT_OPEN],
    display_count: '',
    display_angles: '',
    arrangement: '',
    arrangement_mode: LEFT_OPEN,
    show_name: '否',
    show_price: '否',
    quantity_mode: '不写',
    special: '',
  };
}

/** A brief of this kind: what was saved, and for the rest what is known of the product. */
export function imageBriefForMode(
  job: BriefJob,
  mode: BriefMode,
  saved: SavedBrief = {},
): ImagePromptSettings {
  const brief = { ...imageBriefDefaults(job, mode), ...saved };
  return {
    ...brief,
    // There are no main images whose colours they could have.
    ...(mode === 'sku' && brief.sku_color === SAME_AS_MAIN && { sku_color: brief.color }),
    ...(mode === 'detail' && !brief.detail_color && { detail_color: brief.color }),
  };
}

/** The selling points stand in the listing, so each of them was checked. */
function benefitsOf(job: BriefJob): string {
  return isOwnDraft(job)
    ? ''
    : (currentCopyValue('selling_points', job) ?? []).map(({ text }) => text).join('；');
}

/** What describes the product is the same in all of its briefs. Only a brief for SKU images can tell more of the SKUs. */
export function mergeSavedBrief(
  saved: SavedBrief = {},
  shared: SavedBriefs['shared'] = {},
  mode: BriefMode = 'main',
): SavedBrief {
  const { specifications, contents } = saved;
  const own = { ...(specifications && { specifications }), ...(contents && { contents }) };
  return { ...saved, ...shared, ...(mode === 'sku' && own) };
}
