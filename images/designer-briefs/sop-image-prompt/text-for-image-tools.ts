import type { ImagePromptSettings } from '../../../contract/images/image-prompt-form.ts';
import { KIND_NAMES } from '../../../contract/images/planned-image.ts';
import { LONGEST_INSTRUCTION } from '../../../contract/limits.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { ImagePromptMaterial } from './exported-files.ts';
import { nameIn, numberOf } from './exported-photo-names.ts';
import type { ToldProduct } from './facts-for-designers.ts';
import { textRules } from './general-rules.ts';
import { type ImageTask, numbered, type TaskGroup } from './images-to-draw.ts';
import { generalPhotos } from './main-and-named-photos.ts';
import { isShort, shortAppearance, type Wish } from './wishes-for-all-images.ts';

/** All that a person needs who draws the images. Its name puts it first. */
export const TASKS_FILE = '01_先看_逐张要求.txt';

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
  const textOf = (lines: string[]) => [...head, ...lines, end].join('\n');
  const roomWith = (lines: string[]) => LONGEST_INSTRUCTION - [...textOf(lines)].length;
  const shown = groups.map(() => 0);
  const images = () =>
    groups.flatMap((group, index) => groupLines(group, shown[index] ?? 0, groups.length > 1));

  const wished = wishes.map(([label, text]) => ({ label, line: `${label}：${sentence(text)}` }));
  const kept = Math.min(MOST_FOR_WISHES, [...wished.map(({ line }) => line).join('\n')].length);
  // One of each kind in turn, so that none of them stands in the attachment alone.
  for (const turn of Array(Math.max(...groups.map(({ tasks }) => tasks.length))).keys())
    for (const [index, { tasks }] of groups.entries()) {
      if (shown[index] !== turn || turn === tasks.length) continue;
      shown[index] = turn + 1;
      if (roomWith(images()) < kept) shown[index] = turn;
    }

  const lines = images();
  const left = groups.flatMap((group, index) => furtherOf(group, shown[index] ?? 0) ?? []);
  for (const { label, line } of wished)
    if (roomWith([...lines, line]) >= 0) lines.push(line);
    else left.push(label);
  if (roomWith(lines) < 0)
    throw refuse(`制作指令超过 ${LONGEST_INSTRUCTION} 个字符，请把产品名称写短一些`, 400);
  return { prompt: textOf(lines), left };
}

export function introduction(
  { name }: ToldProduct,
  groups: TaskGroup[],
  { format, platform = '' }: ImagePromptSettings,
): string {
  const wanted = groups.map(group => group.wanted).join('、');
  return `为“${name}”制作 ${wanted}，${format}${platform && isShort(platform) ? `，用于${platform}` : ''}。`;
}

export function photosLine({ photos }: ToldProduct, settings: ImagePromptSettings): string {
  const [main] = photos;
  const appearance = shortAppearance(settings);
  if (!main)
    return `这次没有附商品照片，拿到照片再画，不要凭文字想象商品。${appearance ? `样子：${appearance}。` : ''}`;
  const isOneOfMany = generalPhotos(photos).length < photos.length && settings.entry_mode !== 'sku';
  return [
    `商品以“${nameIn(main)}”为准，样子不能改动${appearance && `，特别是：${appearance}`}。`,
    isOneOfMany ? '没写款式的图都画这一款。' : '',
    photos.length > 1 ? '一张图写了几张照片的，照拍到那一点的画。' : '',
  ].join('');
}

/** What no photo and no text settles otherwise. */
export const DRAWING_RULES = '商品没拍到的一面、部件和配件都不画；要不要有人由你定';

function groupLines(group: TaskGroup, shown: number, isOneOfMany: boolean): string[] {
  const { kind, common, tasks, rest } = group;
  const name = KIND_NAMES[kind];
  const of = isOneOfMany ? `${name} ` : '';
  const further = furtherOf(group, shown);
  return [
    ...(common ? [`${name}：${common}。`] : []),
    ...tasks.slice(0, shown).map(task => `${of}${taskLine(task)}`),
    ...(further ? [`${further}见附件“${TASKS_FILE}”。`] : []),
    ...(rest ? [`${of}${rest}。`] : []),
  ];
}

/** The images that didn't fit. */
function furtherOf({ kind, tasks }: TaskGroup, shown: number): string | undefined {
  if (shown === tasks.length) return undefined;
  const further =
    kind === 'sku' ? `另外 ${tasks.length - shown} 款` : numbered(kind, shown + 1, tasks.length);
  return `${KIND_NAMES[kind]} ${further}`;
}

function taskLine(task: ImageTask): string {
  const { place, title, picture, photos, wishes = [] } = task;
  const told = [picture, wordsText(task), ...photoTexts(photos, numberOf), ...wishes].filter(Boolean);
  return `${[place, title].filter(Boolean).join(' ')}：${told.map(sentence).join('')}`;
}

/** A seller can want an image of a table, or one in the style of another picture. */
export function photoTexts(
  photos: ImagePromptMaterial[],
  naming: (photo: ImagePromptMaterial) => string,
): string[] {
  return [...Map.groupBy(photos, ({ shows_product }) => (shows_product ? '照片' : '资料'))].map(
    ([label, some]) => `${label}：${some.map(some.length > MOST_NAMED ? numberOf : naming).join('、')}`,
  );
}

export function wordsText({ words, text_source }: Pick<ImageTask, 'words' | 'text_source'>): string {
  if (text_source) return `文字${text_source}`;
  return words.length > 0 ? `文字${words.map(word => `“${word}”`).join('')}` : '不加文字';
}

export function sentence(text: string): string {
  return /[。！？!?]$/.test(text) ? text : `${text}。`;
}

function closing({ photos }: ToldProduct, settings: ImagePromptSettings): string {
  return [
    '其余直接安排：没有写到的由你决定。',
    `${DRAWING_RULES}。${['图上只写给的文字和卖家要求写上的话', ...textRules(settings)].join('，')}。`,
    photos.length > 0 ? '照片按文件名开头的编号找。' : '',
    `文件名、商品资料和交付前的核对见“${TASKS_FILE}”。未达标不得交付。`,
  ].join('');
}
