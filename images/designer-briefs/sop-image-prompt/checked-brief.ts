/*
 * Turns an unchecked record into complete settings for a brief, or refuses it with status 400. The
 * mode is settled first, because it decides which texts, numbers and options count. What the mode
 * doesn't ask for is mostly emptied or set to a usual value, so that leftovers don't make two
 * equal briefs differ. Choices from fixed lists are matched against those lists, and nothing is
 * converted from one type to another in the numbers and flags.
 */
import {
  asksFor,
  BRIEF_CHOICES,
  BRIEF_LABELS,
  BRIEF_MODES,
  BRIEF_OPTIONS,
  BRIEF_TEXTS,
  type BriefMode,
  type BriefNumber,
  type BriefOption,
  type BriefText,
  hiddenKeys,
  IMAGE_FILE_FORMATS,
  type ImagePromptSettings,
  LEFT_OPEN,
  NOT_NEEDED,
} from '../../../contract/images/image-prompt-form.ts';
import { DETAIL, SQUARE } from '../../../contract/images/sizes.ts';
import { LARGEST_BRIEF_NUMBER, LONGEST_BRIEF_TEXT } from '../../../contract/limits.ts';
import { asText, isRecord } from '../../../contract/payload.ts';
import { refuse } from '../../../platform/refusal.ts';

/** What is asked for in a brief of one kind only. In a brief for the whole set, all of it counts. */
const OWN_TEXTS: [text: BriefText, mode: BriefMode][] = [
  ['color', 'main'],
  ['sku_color', 'sku'],
  ['sku_targets', 'sku'],
  ['detail_color', 'detail'],
  ['main_arrangement', 'all'],
  ['detail_arrangement', 'all'],
];

/** A brief as it is stored and compared: complete, and without what its kind doesn't ask for. */
export function settings(record: unknown = {}, mode: unknown = 'main'): ImagePromptSettings {
  // Anything but a record becomes an empty one, which then fails the comparison of the entry mode
  // below.
  const given = isRecord(record) ? record : {};
  // Taking the mode from the list means that the tables indexed by it later are only asked for
  // known keys.
  const own = BRIEF_MODES.find(known => known === mode);
  if (!own || given.entry_mode !== own || given.form_version !== 2)
    throw refuse('图片入口与制作设置不一致', 400);
  return {
    ...textsOf(given, own),
    ...numbersOf(given, own),
    entry_mode: own,
    form_version: 2,
    include_detail: asksFor('detail', own),
    common_color: flag(given.common_color),
    common_layout: flag(given.common_layout),
    format: formatOf(given.format),
    ...optionsOf(given, own),
    display_types: choicesOf(given, 'display_types'),
    stagger: choicesOf(given, 'stagger'),
    angles: choicesOf(given, 'angles'),
  };
}

/**
 * Hidden keys are left out of the result and aren't checked, whereas texts that belong to another
 * mode are checked and then emptied.
 */
function textsOf(given: Record<string, unknown>, mode: BriefMode): Partial<Record<BriefText, string>> {
  const hidden: readonly string[] = hiddenKeys[mode];
  // Keys with a fixed set of options are left to optionsOf. A key found in both lists is read
  // twice with the same result.
  const keys = [...BRIEF_TEXTS, ...(Object.keys(BRIEF_LABELS) as BriefText[])].filter(
    key => !hidden.includes(key) && !Object.hasOwn(BRIEF_OPTIONS, key),
  );
  const texts = keys.map(key => {
    const { [key]: text = '' } = given;
    // The length is measured before trimming, and only a missing text counts as empty: null is
    // refused.
    if (typeof text !== 'string' || text.length > LONGEST_BRIEF_TEXT)
      throw refuse(`${labelOf(key)}太长，最多 ${LONGEST_BRIEF_TEXT / 10_000} 万字`, 400);
    // A key that isn't in OWN_TEXTS passes every pair. In a main brief 'color' is kept,
    // 'sku_color' is emptied, and so is 'main_arrangement', which needs the whole set.
    const isAsked = mode === 'all' || OWN_TEXTS.every(([own, of]) => own !== key || of === mode);
    return [key, isAsked ? text.trim() : ''];
  });
  return Object.fromEntries(texts);
}

function labelOf(key: string): string {
  const label = (BRIEF_LABELS as Record<string, string>)[key];
  return label ? `“${label}”` : '有一项内容';
}

/**
 * Counts of images that aren't asked for become 0, and the number of sets becomes 1, whatever was
 * given.
 */
function numbersOf(given: Record<string, unknown>, mode: BriefMode): Record<BriefNumber, number> {
  const [hasMain, hasSku, hasDetail] = [asksFor('main', mode), asksFor('sku', mode), asksFor('detail', mode)];
  const main_count = hasMain ? numberOf(given.main_count, '主图张数') : 0;
  const sku_count = hasSku ? numberOf(given.sku_count, 'SKU图张数') : 0;
  // A size that nobody asks for can have been left empty.
  const side = (value: unknown, isAsked: boolean, name: string, usual: number = SQUARE.width) =>
    isAsked || isPositive(value) ? numberOf(value, name) : usual;
  // Width and height come first because the SKU size falls back on them when it is missing. A SKU
  // size of 0 isn't missing: it is refused if SKU images are asked for, and otherwise replaced by
  // the usual one.
  const width = side(given.width, hasMain, '主图宽度');
  const height = side(given.height, hasMain, '主图高度');
  return {
    main_count,
    sku_count,
    width,
    height,
    sets: hasDetail ? numberOf(given.sets, '详情图套数') : 1,
    slice_height: hasDetail && given.slice_height ? numberOf(given.slice_height, '切片高度') : 0,
    sku_width: side(given.sku_width ?? width, hasSku, 'SKU图宽度'),
    sku_height: side(given.sku_height ?? height, hasSku, 'SKU图高度'),
    detail_width: side(given.detail_width, hasDetail, '有效的详情图尺寸', DETAIL.width),
    detail_height: side(given.detail_height, hasDetail, '有效的详情图尺寸', DETAIL.height),
  };
}

function isPositive(value: unknown): value is number {
  // Strings such as '5' fail here, as do fractions and 0.
  return Number.isSafeInteger(value) && Number(value) >= 1 && Number(value) <= LARGEST_BRIEF_NUMBER;
}

function numberOf(value: unknown, name: string): number {
  if (!isPositive(value)) throw refuse(`请填写${name}，1 至 ${LARGEST_BRIEF_NUMBER}`, 400);
  return value;
}

function flag(value: unknown): boolean {
  // There is no default, so a missing flag is refused as well.
  if (typeof value !== 'boolean') throw refuse('勾选设置无效', 400);
  return value;
}

function formatOf(value: unknown): ImagePromptSettings['format'] {
  // An empty format means the first one in the list.
  const format = IMAGE_FILE_FORMATS.find(known => known === (asText(value) || IMAGE_FILE_FORMATS[0]));
  if (!format) throw refuse('图片格式无效', 400);
  return format;
}

function optionsOf(given: Record<string, unknown>, mode: BriefMode): Pick<ImagePromptSettings, BriefOption> {
  const chosen = Object.entries(BRIEF_OPTIONS).map(([key, options]) => {
    // The arrangement mode counts only for the whole set. Elsewhere a given value is ignored, even
    // an invalid one, and the last option is taken.
    const isAsked = key !== 'arrangement_mode' || mode === 'all';
    const value = (isAsked && asText(given[key])) || options.at(-1);
    const option = (options as readonly string[]).find(known => known === value);
    if (!option) throw refuse(`${labelOf(key)}的选择无效，请重新选择`, 400);
    return [key, option];
  });
  return Object.fromEntries(chosen);
}

function choicesOf(given: Record<string, unknown>, key: keyof typeof BRIEF_CHOICES): string[] {
  // Only a missing list is left open; an empty one stays empty.
  const { [key]: chosen = [LEFT_OPEN] } = given;
  const known: readonly unknown[] = BRIEF_CHOICES[key];
  if (!Array.isArray(chosen) || !chosen.every(choice => known.includes(choice)))
    throw refuse('陈列和角度的选择无效，请重新选择', 400);
  // This has to look at the list before duplicates are dropped: LEFT_OPEN given twice is refused,
  // though it would shrink to a single valid choice.
  if (chosen.length > 1 && chosen.some(choice => choice === LEFT_OPEN || choice === NOT_NEEDED))
    throw refuse('自动安排或不需要不能与具体选项同时选择', 400);
  // Repeated choices are dropped and the order of first appearance is kept.
  return [...new Set(chosen)];
}
