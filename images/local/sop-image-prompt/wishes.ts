/*
 * Collects what the seller has asked for beyond the images themselves, as pairs of a label and a
 * text. A fixed list sets the order, and whatever is empty or left open drops out at the end.
 * Descriptions of the product are first compared, piece by piece, with the titles and words of the
 * tasks and with the SKUs, so that only sentences with something new remain. A short appearance or
 * platform is left out of the list, because it is meant to stand elsewhere, and the same two
 * checks decide both places.
 */
import { factSentences } from '../../../contract/fact-pieces.ts';
import {
  BRIEF_LABELS,
  type ImagePromptSettings,
  LEFT_OPEN,
  OWN_WORDS,
  SAME_AS_MAIN,
  STYLE_LEFT_OPEN,
} from '../../../contract/image-briefs.ts';
import { shownNote, shownPrices } from './extras.ts';
import { wantedSkus } from './named-skus.ts';
import type { TaskGroup } from './tasks.ts';
import type { ToldProduct } from './told-product.ts';

/**
 * The settings for a common colour and layout only switch these fixed sentences on. Their own
 * values never reach the wishes.
 */
export const COMMON_COLOR = '整套图片用同一组颜色：底色不超过两种，强调色只用一种，文字和底色反差清楚';
export const COMMON_LAYOUT = '整套图片的标题位置、字体和留白一致；商品占画面一半以上，文字不压住商品';

/** A longer one would bury what stands behind it. In characters. */
const LONGEST_APPEARANCE = 150;
/** An image says “牛津布”, and the selling point “材质：牛津布”. */
const LABEL = /^[^：]{1,6}：/;
/**
 * A run of separators counts as one. Spaces alone don't separate, so pieces are trimmed before
 * they are compared.
 */
const BETWEEN_PIECES = /[\n。；;，,、·/｜|！!]+/;

/** Then it stands in the first sentence. Sellers can type any. */
export function isShort(platform: string): boolean {
  // Spreading counts code points, so a character outside the basic plane counts once, not twice as
  // with length.
  return [...platform].length <= 20;
}

export type Wish = [label: string, text: string];

/** What mustn't change stands beside the photo of the product, as long as it is short. */
export function shortAppearance({ appearance = '' }: ImagePromptSettings): string {
  // An empty result makes wishesOf list the appearance in full, so a long one isn't lost.
  if ([...appearance].length > LONGEST_APPEARANCE) return '';
  // Lines become clauses, and the end loses its stop: "黑色\n带盖。" turns into "黑色；带盖".
  return appearance.replace(/\s*\n\s*/g, '；').replace(/[。；]+$/, '');
}

/** What the seller has said beside the images themselves, the most important first. What the images say already isn't repeated. */
export function wishesOf(settings: ImagePromptSettings, product: ToldProduct, groups: TaskGroup[]): Wish[] {
  const { sku_targets, sku_color, style, arrangement_mode, common_color, common_layout } = settings;
  const { platform = '', price_details, quantity_text } = settings;
  const label = BRIEF_LABELS;
  // Only a target that neither starts with "全部" nor is resolved by wantedSkus is passed on in the
  // seller's own words.
  const isOpenTarget = /^全部/.test(sku_targets ?? '') || wantedSkus(product.skus, sku_targets);
  // Only these go through unsaid. The other wishes are instructions, which stay even if an image
  // happens to use the same words.
  const described: [string, string | undefined][] = [
    ['展示角度', chosenText(settings.angles, settings.angles_custom)],
    ['目标人群与场景', settings.audience],
    ['已核实的卖点', settings.benefits],
    [label.usage, settings.usage],
    [label.problem, settings.problem],
    ['规格', settings.specifications],
    ['每个SKU的供货内容', settings.contents],
  ];
  const said = saidIn(product, groups);
  // If every sentence is new, the text comes back untouched, with its own line breaks and
  // punctuation. Only after a sentence was dropped are the others joined anew.
  const unsaid = (text = '') => {
    // One unknown piece keeps the whole sentence. If "牛津布" is said and "防水" isn't, "材质：牛津布、防水"
    // stays complete. Pieces must match exactly; being part of a longer one isn't enough.
    const isNew = (sentence: string) =>
      sentence
        .replace(LABEL, '')
        .split(BETWEEN_PIECES)
        .some(piece => piece.trim() !== '' && !said.has(piece.trim()));
    const sentences = factSentences(text);
    return sentences.every(isNew) ? text : sentences.filter(isNew).join('；');
  };
  // Nothing sorts this later, so a new entry belongs where its importance puts it.
  const all: [string, string | undefined][] = [
    [label.appearance, shortAppearance(settings) ? '' : settings.appearance],
    ['注意和不能宣传的内容', settings.restrictions],
    ['特别要求', settings.special],
    // These usually stand on the images.
    [
      '价格',
      settings.show_price === '是' && shownPrices(product, settings).length === 0 ? price_details : '',
    ],
    [
      '数量说明',
      settings.quantity_mode === '指定文字' && shownNote(settings).length === 0 ? quantity_text : '',
    ],
    ['SKU图只做', isOpenTarget ? '' : sku_targets],
    [label.photo_notes, settings.photo_notes],
    [label.spec_notes, settings.spec_notes],
    [label.reference_notes, settings.reference_notes],
    [label.style, style === STYLE_LEFT_OPEN ? '' : style],
    ['文字配色', settings.color],
    ['SKU图配色', sku_color === SAME_AS_MAIN ? settings.color && '文字颜色和主图相同' : sku_color],
    [label.detail_color, settings.detail_color],
    [label.brand_colors, settings.brand_colors],
    ['产品展示方式', chosenText(settings.display_types)],
    ['错落陈列方式', chosenText(settings.stagger, settings.stagger_custom)],
    ['展示件数', settings.display_count],
    ['角度说明', settings.display_angles],
    ['陈列位置', arrangement_mode === '不同' ? '' : settings.arrangement],
    [label.main_arrangement, arrangement_mode === '不同' ? settings.main_arrangement : ''],
    [label.detail_arrangement, arrangement_mode === '不同' ? settings.detail_arrangement : ''],
    ['共同配色要求', common_color ? COMMON_COLOR : ''],
    ['共同构图要求', common_layout ? COMMON_LAYOUT : ''],
    ...described.map(([label, text]): [string, string] => [label, unsaid(text)]),
    [label.platform, isShort(platform) ? '' : platform],
    [label.file_naming, settings.file_naming],
    [label.save_location, settings.save_location],
    [label.delivery_time, settings.delivery_time],
  ];
  return all.filter((wish): wish is Wish => Boolean(wish[1]) && wish[1] !== LEFT_OPEN);
}

function saidIn({ skus }: ToldProduct, groups: TaskGroup[]): ReadonlySet<string> {
  const texts = [
    ...groups.flatMap(({ tasks }) => tasks.flatMap(({ title, words }) => [title, ...words])),
    ...skus.flatMap(({ code, name, contents }) => [code, name, contents]),
  ];
  // The whole text is kept beside its pieces: "黑色 / 15" gives itself, "黑色" and "15".
  const pieces = texts.flatMap(text => [text, ...text.split(BETWEEN_PIECES)]);
  // Both forms are needed, since unsaid removes the label before it looks a piece up: "材质：牛津布"
  // also counts as "牛津布".
  return new Set(pieces.flatMap(text => [text.trim(), text.replace(LABEL, '').trim()]));
}

/**
 * The marker for own words gives way to what was typed, or vanishes if nothing was: "正面" and the
 * marker with "仰视" become "正面、仰视".
 */
function chosenText(choices: string[], own = ''): string {
  return choices
    .map(choice => (choice === OWN_WORDS ? own : choice))
    .filter(choice => choice !== '' && choice !== LEFT_OPEN)
    .join('、');
}
