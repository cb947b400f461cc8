/*
 * Writes the one text that tells an image tool what to draw, within LONGEST_INSTRUCTION
 * characters. Between a fixed head and a fixed end stand the lines of single tasks, as many as
 * fit, and then the seller's wishes where there is still room. Tasks without a place are covered
 * by a line that points to the attached task file. instructionFor returns the prompt along with a
 * list of what was left out, for the seller. The introduction is also used outside, in the record
 * of the settings.
 */
import { type ImagePromptSettings, LONGEST_INSTRUCTION } from '../../../contract/image-briefs.ts';
import { KIND_NAMES } from '../../../contract/image-suite.ts';
import { refuse } from '../../../platform/refusal.ts';
import { type ImagePromptMaterial, nameIn, numberOf } from './materials.ts';
import { generalPhotos } from './photos.ts';
import { type ImageTask, numbered, type TaskGroup, unitOf } from './tasks.ts';
import { textRules } from './templates.ts';
import type { ToldProduct } from './told-product.ts';
import { isShort, shortAppearance, type Wish } from './wishes.ts';

export const TASKS_FILE = '逐张要求.txt';
export const RULES_FILE = '本次执行要求.md';

/** Photos of one image. Of more, nobody reads the names. */
const MOST_NAMED = 3;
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
  // Spreading counts code points, so an emoji outside the basic plane counts as one character and
  // not as two.
  const lengthOf = (lines: string[]) => [...textOf(lines)].length;

  const wished = wishes.map(([label, text]) => ({ label, line: `${label}：${sentence(text)}` }));
  // Room is kept only for wishes that fit into it, each with its line break. Lines of 120, 300 and
  // 600 characters reserve 121 + 301 = 422, as the third is too long; another of 200 would make
  // 623, which is capped at 500.
  const short = wished.map(({ line }) => [...line].length + 1).filter(length => length <= MOST_FOR_WISHES);
  const forWishes = Math.min(
    MOST_FOR_WISHES,
    short.reduce((sum, length) => sum + length, 0),
  );
  const linesWith = (shown: number[]) =>
    groups.flatMap((group, index) => groupLines(group, shown[index] ?? 0, isOnly));
  let shown = groups.map(() => 0);
  // The pointer to the attachment is part of the measured lines, so a count is accepted only if
  // the text fits with everything around the tasks.
  const fits = (more: number[]) =>
    groups.every(({ tasks }, index) => tasks.length >= (more[index] ?? 0)) &&
    lengthOf(linesWith(more)) + forWishes <= LONGEST_INSTRUCTION;
  // One of each kind in turn, so that none of them stands in the attachment alone.
  for (let before: number[] | undefined; before !== shown; ) {
    // The loop ends when a whole round has added nothing, which is seen by identity. with()
    // returns a new array; changing shown in place would end the loop after the first round.
    // Groups of 5 and 2 tasks grow as [1, 0], [1, 1], [2, 1], [2, 2], [3, 2] while there is room.
    before = shown;
    for (const [index, count] of before.entries()) {
      const more = shown.with(index, count + 1);
      if (fits(more)) shown = more;
    }
  }

  const chosen = linesWith(shown);
  const left = groups.flatMap((group, index) => leftOf(group, shown[index] ?? 0) ?? []);
  // The reserve is free now. A wish that is too long goes to the list of what is left, and shorter
  // ones after it can still fit.
  for (const { label, line } of wished)
    if (lengthOf([...chosen, line]) <= LONGEST_INSTRUCTION) chosen.push(line);
    else left.push(label);
  // Possible even with no task and no wish shown, because the head, the end and the pointers can't
  // be shortened here. The name is in the head.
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
    // One task stands for one SKU: 4 tasks with a sku_count of 2 are 8 images.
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

export function photosLine({ photos }: ToldProduct, settings: ImagePromptSettings): string {
  const { entry_mode } = settings;
  // The first photo is taken as the main one, so the order of the photos matters.
  const [main] = photos;
  const appearance = shortAppearance(settings);
  if (!main)
    return `这次没有附商品照片，拿到照片再画，不要凭文字想象商品。${appearance ? `样子：${appearance}。` : ''}`;
  // The second sentence is needed only when some photos show other SKUs than the main photo does;
  // the third only when there is a choice.
  return [
    `商品以“${nameIn(main)}”为准，样子不能改动${appearance && `，特别是：${appearance}`}。`,
    generalPhotos(photos).length < photos.length && entry_mode !== 'sku' ? '没写款式的图都画这一款。' : '',
    photos.length > 1 ? '一张图写了几张照片的，选看得清那一处的。' : '',
  ].join('');
}

/** What no photo and no text settles otherwise. */
export const DRAWING_RULES = '商品没拍到的一面、部件和配件都不画，只写字；要不要有人由你定，有人时不露脸';

function groupLines({ kind, common, tasks, rest }: TaskGroup, shown: number, isOnly: boolean): string[] {
  const name = KIND_NAMES[kind];
  const left = tasks.length - shown;
  // With 3 of 8 tasks shown, SKUs are told as the 5 that remain, and other kinds as the range from
  // 4 to 8.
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
  // Must count as groupLines does, or the seller would be told of other images than the prompt.
  // Undefined when all are shown.
  const left = tasks.length - shown;
  if (left === 0) return undefined;
  return kind === 'sku'
    ? `${left} 个SKU的图`
    : `${KIND_NAMES[kind]}${numbered(shown + 1, tasks.length, unitOf(kind))}`;
}

function taskLine(task: ImageTask): string {
  const { place, title, picture, photos } = task;
  // Photos appear by number alone to save room; closing explains how to find them by it.
  const sources = photoTexts(photos, numberOf).map(text => `${text}。`);
  const told = [picture && sentence(picture), `${wordsText(task)}。`, ...sources];
  return `${[place, title].filter(Boolean).join(' ')}：${told.join('')}`;
}

/** A seller can want an image of a table, or one in the style of another picture. */
export function photoTexts(
  photos: ImagePromptMaterial[],
  naming: (photo: ImagePromptMaterial) => string,
): string[] {
  // Above MOST_NAMED photos under one label, the naming function is ignored and numbers are used.
  return [...Map.groupBy(photos, ({ shows_product }) => (shows_product ? '照片' : '资料'))].map(
    ([label, some]) =>
      `${label}：${some.length > MOST_NAMED ? numbersOf(some) : some.map(naming).join('、')}`,
  );
}

function numbersOf(photos: ImagePromptMaterial[]): string {
  const numbers = photos.map(numberOf);
  const [first, last] = [numbers[0], numbers.at(-1)];
  // Looks at the two ends only, so it relies on ascending numbers without repeats. 4, 5, 6, 7
  // becomes a range, as 7 - 4 = 3; 4, 5, 7, 8 has a gap, as 8 - 4 = 4, and is listed in full.
  return Number(last) - Number(first) === numbers.length - 1 ? `${first} 至 ${last}` : numbers.join('、');
}

export function wordsText({ words, text_source }: Pick<ImageTask, 'words' | 'text_source'>): string {
  // A source for the text wins over the words, which are then not quoted at all.
  if (text_source) return `文字${text_source}`;
  return words.length > 0 ? `文字${words.map(word => `“${word}”`).join('')}` : '不加文字';
}

export function sentence(text: string): string {
  // An ordinary "." isn't among these endings, so a text that ends with it still gets "。".
  return /[。！？!?]$/.test(text) ? text : `${text}。`;
}

/**
 * Part of every length that is measured, so a longer closing leaves less room for tasks.
 */
function closing({ photos }: ToldProduct, settings: ImagePromptSettings): string {
  return [
    `其余直接安排：没有写到的由你决定${settings.entry_mode === 'sku' ? '' : '，相邻两张换角度或远近'}。`,
    `${DRAWING_RULES}。${['图上只写给的文字', ...textRules(settings)].join('，')}。`,
    photos.length > 0 ? '照片按文件名开头的编号找。' : '',
    `文件名和商品资料见“${TASKS_FILE}”，做法见“${RULES_FILE}”。未达标不得交付。`,
  ].join('');
}
