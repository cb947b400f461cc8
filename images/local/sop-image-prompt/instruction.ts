import { type ImagePromptSettings, LONGEST_INSTRUCTION } from '../../../contract/image-briefs.ts';
import { KIND_NAMES } from '../../../contract/image-suite.ts';
import { refuse } from '../../../platform/refusal.ts';
import { type ImagePromptMaterial, nameIn, numberOf } from './materials.ts';
import { type ImageTask, numbered, type TaskGroup, unitOf } from './tasks.ts';
import { textRules } from './templates.ts';
import type { ToldProduct } from './told-product.ts';
import { isShort, shortAppearance, type Wish } from './wishes.ts';

export const TASKS_FILE = '逐张要求.txt';
export const RULES_FILE = '本次执行要求.md';

/** The images come first, but what the seller wants beside them has its place, too. */
const MOST_FOR_WISHES = 500;

/** Everything in one text that image tools take. What is too long for it stands in the files, and nothing is cut. */
export function instructionFor(
  product: ToldProduct,
  groups: TaskGroup[],
  wishes: Wish[],
  settings: ImagePromptSettings,
): { prompt: string; left: string[] } {
  const head = [introduction(product, groups, settings), photosLine(product, settings)];
  const end = closing(product, settings);
  const isOnly = groups.length === 1;
  const textOf = (lines: string[]) => [...head, ...lines, end].join('\n');
  const lengthOf = (lines: string[]) => [...textOf(lines)].length;

  const wished = wishes.map(([label, text]) => ({ label, line: `${label}：${sentence(text)}` }));
  const short = wished.map(({ line }) => [...line].length + 1).filter(length => length <= MOST_FOR_WISHES);
  const forWishes = Math.min(
    MOST_FOR_WISHES,
    short.reduce((sum, length) => sum + length, 0),
  );
  const linesWith = (shown: number[]) =>
    groups.flatMap((group, index) => groupLines(group, shown[index] ?? 0, isOnly));
  let shown = groups.map(() => 0);
  const fits = (more: number[]) =>
    groups.every(({ tasks }, index) => tasks.length >= (more[index] ?? 0)) &&
    lengthOf(linesWith(more)) + forWishes <= LONGEST_INSTRUCTION;
  // One of each kind in turn, so that none of them stands in the attachment alone.
  for (let before: number[] | undefined; before !== shown; ) {
    before = shown;
    for (const [index, count] of before.entries()) {
      const more = shown.with(index, count + 1);
      if (fits(more)) shown = more;
    }
  }

  const chosen = linesWith(shown);
  const left = groups.flatMap((group, index) => leftOf(group, shown[index] ?? 0) ?? []);
  for (const { label, line } of wished)
    if (lengthOf([...chosen, line]) <= LONGEST_INSTRUCTION) chosen.push(line);
    else left.push(label);
  if (lengthOf(chosen) > LONGEST_INSTRUCTION)
    throw refuse(`制作指令超过 ${LONGEST_INSTRUCTION} 个字符，请把产品名称写短一些`, 400);
  return { prompt: textOf(chosen), left };
}

export function introduction(
  { name }: ToldProduct,
  groups: TaskGroup[],
  settings: ImagePromptSettings,
): string {
  const { main_count, sku_count, sets, format, platform = '' } = settings;
  const parts = groups.map(({ kind, tasks }) => {
    const size = sizeOf(kind, settings);
    if (kind === 'main') return { what: `${main_count} 张主图`, size };
    if (kind === 'detail') return { what: `${sets} 套详情长图`, size };
    const each = sku_count > 1 ? `（每个SKU ${sku_count} 张）` : '';
    return { what: `${tasks.length * sku_count} 张SKU图${each}`, size };
  });
  const isOnly = parts.length === 1;
  const wanted = parts.map(({ what, size }) => (isOnly ? `${what}，${size}` : `${what}（${size}）`));
  const used = platform && isShort(platform) ? `，用于${platform}` : '';
  return `为“${name}”制作 ${wanted.join('、')}，${format}${used}。`;
}

export function sizeOf(kind: TaskGroup['kind'], settings: ImagePromptSettings): string {
  const sizes = {
    main: [settings.width, settings.height],
    sku: [settings.sku_width, settings.sku_height],
    detail: [settings.detail_width, settings.detail_height],
  };
  return sizes[kind].join(' × ');
}

export function photosLine({ photos, skus }: ToldProduct, settings: ImagePromptSettings): string {
  const [main] = photos;
  const appearance = shortAppearance(settings);
  if (!main) {
    const kept = appearance ? `${appearance}，都不能改动。` : '';
    return `这次没有附商品照片，拿到照片再画，不要凭文字想象商品。${kept}`;
  }
  const { entry_mode, display_types, display_count } = settings;
  const isSeveral = Boolean(display_count) || display_types.includes('多件组合');
  // The colour can be another one for each SKU.
  const usual =
    entry_mode === 'sku' ? '外形、部件和印字' : `外形、颜色${isSeveral ? '和印字' : '、印字和件数'}`;
  return [
    // What the seller names is kept beside the rest, not in its place.
    `商品以“${nameIn(main)}”为准：${appearance ? `${appearance}，连同${usual}，` : usual}都不能改动。`,
    entry_mode === 'all' && skus.length > 1 ? 'SKU图的颜色和件数以各个SKU为准。' : '',
    photos.length > 1 ? '其余照片用来看清别的角度和细节。' : '',
  ].join('');
}

function groupLines({ kind, common, tasks, rest }: TaskGroup, shown: number, isOnly: boolean): string[] {
  const name = KIND_NAMES[kind];
  const left = tasks.length - shown;
  const further = kind === 'sku' ? `另外 ${left} 个SKU` : numbered(shown + 1, tasks.length, unitOf(kind));
  const of = isOnly ? '' : name;
  return [
    ...(common ? [`${name}：${common}。`] : []),
    ...tasks.slice(0, shown).map(task => `${kind === 'sku' && of ? `${of} ` : of}${taskLine(task)}`),
    ...(left > 0 ? [`${of}${further}见附件“${TASKS_FILE}”。`] : []),
    ...(rest ? [`${of}${rest}。`] : []),
  ];
}

/** What the seller learns of images that didn't fit. */
function leftOf({ kind, tasks }: TaskGroup, shown: number): string | undefined {
  const left = tasks.length - shown;
  if (left === 0) return undefined;
  return kind === 'sku'
    ? `${left} 个SKU的图`
    : `${KIND_NAMES[kind]}${numbered(shown + 1, tasks.length, unitOf(kind))}`;
}

function taskLine({ place, title, picture, words, photos }: ImageTask): string {
  const sources = photoTexts(photos, numberOf).map(text => `${text}。`);
  const told = [picture && sentence(picture), `${wordsText(words)}。`, ...sources];
  return `${[place, title].filter(Boolean).join(' ')}：${told.join('')}`;
}

/** A photo that only shows a style isn't one of the product. */
export function photoTexts(
  photos: ImagePromptMaterial[],
  naming: (photo: ImagePromptMaterial) => string,
): string[] {
  const [products, styles] = [true, false].map(shows =>
    photos.filter(photo => photo.shows_product === shows),
  );
  const listed = (label: string, some: ImagePromptMaterial[] = []) =>
    some.length > 0 ? [`${label}：${some.map(naming).join('、')}`] : [];
  return [...listed('照片', products), ...listed('风格参考', styles)];
}

function wordsText(words: string[]): string {
  return words.length > 0 ? `文字${words.map(word => `“${word}”`).join('')}` : '不加文字';
}

export function sentence(text: string): string {
  return /[。！？!?]$/.test(text) ? text : `${text}。`;
}

function closing({ photos }: ToldProduct, settings: ImagePromptSettings): string {
  const { entry_mode } = settings;
  return [
    '其余直接安排：没有写到的由你决定，不用再问。',
    ...(entry_mode === 'sku'
      ? []
      : [`${entry_mode === 'all' ? '主图和详情图' : ''}每张只讲一件事，相邻两张换角度或远近。`]),
    '文字只用引号里的，一字不差。',
    `不增加照片里没有的配件、赠品、认证、品牌和水印，${textRules(settings)}。`,
    photos.length > 0 ? '照片按文件名开头的编号找；' : '',
    `构图和文件名见“${TASKS_FILE}”，做法见“${RULES_FILE}”。未达标不得交付。`,
  ].join('');
}
