import {
  BRIEF_LABELS,
  type ImagePromptSettings,
  LEFT_OPEN,
  OWN_WORDS,
  SAME_AS_MAIN,
  STYLE_LEFT_OPEN,
} from '../../../contract/images/image-prompt-form.ts';
import type { ToldProduct } from './facts-for-designers.ts';
import { isNameExample } from './finished-image-names.ts';
import { shownNote } from './name-price-and-note.ts';
import { wantedSkus } from './named-in-texts.ts';

const COMMON_COLOR = '整套图片用同一组颜色：底色不超过两种，强调色只用一种，文字和底色反差清楚';
const COMMON_LAYOUT = '整套图片的标题位置、字体和留白一致；商品占画面一半以上，文字不压住商品';

/** A longer one would bury what stands behind it. In characters. */
const LONGEST_APPEARANCE = 150;

/** Then it stands in the first sentence. Sellers can type any. */
export function isShort(platform: string): boolean {
  return [...platform].length <= 20;
}

export type Wish = [label: string, text: string];

/** What mustn't change stands beside the photo of the product, as long as it is short. */
export function shortAppearance({ appearance = '' }: ImagePromptSettings): string {
  if ([...appearance].length > LONGEST_APPEARANCE) return '';
  return appearance.replace(/\s*\n\s*/g, '；').replace(/[。；]+$/, '');
}

/** What the seller has said beside the images themselves, the most important first. */
export function wishesOf(settings: ImagePromptSettings, product: ToldProduct): Wish[] {
  const { sku_targets, sku_color, style, arrangement_mode, common_color, common_layout } = settings;
  const { platform = '', quantity_text } = settings;
  const label = BRIEF_LABELS;
  const isOpenTarget = /^全部/.test(sku_targets ?? '') || wantedSkus(product.skus, sku_targets);
  const all: [string, string | undefined][] = [
    [label.appearance, shortAppearance(settings) ? '' : settings.appearance],
    ['注意和不能宣传的内容', settings.restrictions],
    ['特别要求', settings.special],
    // It usually stands on the images.
    [
      '数量说明',
      settings.quantity_mode === '指定文字' && shownNote(settings).length === 0 ? quantity_text : '',
    ],
    ['SKU图只做', isOpenTarget ? '' : sku_targets],
    // “第2张” is a photo there, and no image.
    ['附带照片的说明', settings.photo_notes],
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
    ['展示角度', chosenText(settings.angles, settings.angles_custom)],
    ['SKU规格补充', settings.specifications],
    ['SKU供货补充', settings.contents],
    [label.platform, isShort(platform) ? '' : platform],
    [label.file_naming, isNameExample(settings.file_naming) ? '' : settings.file_naming],
    [label.save_location, settings.save_location],
    [label.delivery_time, settings.delivery_time],
  ];
  return filled(all);
}

/** What helps to understand the product, and asks for nothing. */
export function backgroundOf({ audience, usage, problem }: ImagePromptSettings): Wish[] {
  return filled([
    ['目标人群与场景', audience],
    [BRIEF_LABELS.usage, usage],
    [BRIEF_LABELS.problem, problem],
  ]);
}

function filled(wishes: [string, string | undefined][]): Wish[] {
  return wishes.filter((wish): wish is Wish => Boolean(wish[1]) && wish[1] !== LEFT_OPEN);
}

function chosenText(choices: string[], own = ''): string {
  return choices
    .map(choice => (choice === OWN_WORDS ? own : choice))
    .filter(choice => choice !== '' && choice !== LEFT_OPEN)
    .join('、');
}
