import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import type { ImageKind } from '../../../contract/image-suite.ts';
import { shownPrices, withExtras } from './extras.ts';
import { fileNameOf } from './file-names.ts';
import type { ToldPrice } from './prices.ts';
import { skuGroup } from './sku-tasks.ts';
import type { Idea, Subject } from './subjects.ts';
import type { ToldProduct } from './told-product.ts';
import { wantedSubjects } from './wanted-subjects.ts';

/** One image, as whoever draws it has to know it. */
export interface ImageTask extends Subject {
  /** Which one it is, such as “第 3 张”. */
  place: string;
  /** The name that its file gets. The parts of a long image have none. */
  file?: string;
}

/** The images of one kind. */
export interface TaskGroup {
  kind: ImageKind;
  /** What holds for each of them. */
  common?: string;
  tasks: ImageTask[];
  /** What is said of further ones together. */
  rest?: string;
}

/** Texts on a single detail image. */
const MOST_ON_ONE = 5;
const MORE = '从前面挑内容，换角度、远近或场景再画，不加文字，挑哪些由你定';

/** What has to be drawn, each image by itself. */
export function tasksFor(product: ToldProduct, settings: ImagePromptSettings): TaskGroup[] {
  const { main_count, sku_count, include_detail } = settings;
  const prices = shownPrices(product, settings);
  // A price for "其他" means nothing on an image of all SKUs.
  const isForAll = sku_count === 0 || prices.every(({ skus }) => skus.length === 0);
  const general = isForAll ? prices : [];
  const main = main_count > 0 ? mainGroup(product, settings, general) : undefined;
  return [
    main?.group,
    sku_count > 0 && skuGroup(product, settings, prices),
    include_detail && detailGroup(product, settings, general, main?.ideas),
  ].filter(group => typeof group === 'object');
}

function mainGroup(
  product: ToldProduct,
  settings: ImagePromptSettings,
  prices: ToldPrice[],
): { group: TaskGroup; ideas: Idea[] } {
  const { main_count: count } = settings;
  const { ideas, subjects } = wantedSubjects('main', () => count, product, settings);
  const tasks = withExtras('main', subjects, product, settings, prices).map((subject, index) => ({
    ...subject,
    place: `第 ${index + 1} 张`,
    file: fileNameOf('main', String(index + 1).padStart(2, '0'), settings),
  }));
  const isShort = tasks.length < count;
  const rest = `${numbered(tasks.length + 1, count, '张')}：${MORE}；文件名接着编号`;
  return { group: { kind: 'main', tasks, ...(isShort && { rest }) }, ideas };
}

function detailGroup(
  product: ToldProduct,
  settings: ImagePromptSettings,
  prices: ToldPrice[],
  onMain?: Idea[],
): TaskGroup {
  const { sets } = settings;
  const screens = (planned: number) => screensOf(planned, settings);
  const { subjects: found, wanted } = wantedSubjects('detail', screens, product, settings, onMain);
  const subjects = wanted === 1 ? allInOne(product, settings) : found;
  const rest = [
    ...(subjects.length < wanted ? [`${numbered(subjects.length + 1, wanted, '屏')}：${MORE}`] : []),
    ...(sets > 1 ? [`一共做 ${sets} 套：内容和文字相同，换场景、角度和配色；每套一个文件夹`] : []),
  ];
  return {
    kind: 'detail',
    common: longImage(wanted, settings),
    tasks: withExtras('detail', subjects, product, settings, prices).map((subject, index) => ({
      ...subject,
      place: `第 ${index + 1} 屏`,
    })),
    ...(rest.length > 0 && { rest: rest.join('。') }),
  };
}

/** A detail image that isn't long tells the most important of all. */
function allInOne(product: ToldProduct, settings: ImagePromptSettings): Subject[] {
  const { ideas, subjects } = wantedSubjects('detail', () => 1 + MOST_ON_ONE, product, settings);
  const told = subjects.filter((_, index) => ideas[index]?.role !== 'comparison');
  const words = told.flatMap(subject => subject.words).slice(0, MOST_ON_ONE);
  const picture = '整件商品占上面大半，文字在下面一行一条';
  return subjects.slice(0, 1).map(first => (words.length > 1 ? { ...first, picture, words } : first));
}

/** How its parts become one image, and its files. */
function longImage(screens: number, settings: ImagePromptSettings): string {
  const { detail_width, detail_height, slice_height, format } = settings;
  const isCut = isSliced(settings);
  const each = detail_height / screens;
  const isEven = Number.isInteger(isCut ? each / slice_height : each);
  const height = isEven ? `每屏高 ${each}` : `各屏高度按内容定，总高 ${detail_height}`;
  const cut = `按${detail_width}*${slice_height}顺序切片，末片保留剩余高度，不拉伸；只交切片，不用交整张`;
  const name = `${fileNameOf('detail', isCut ? '01' : '', settings)}.${format.toLowerCase()}`;
  return [
    ...(screens > 1 ? [`从上往下接成一张长图，${height}`] : []),
    ...(isCut ? [cut] : []),
    `文件名：${name}${isCut ? ' 起，从上往下编号' : ''}`,
  ].join('；');
}

export function isSliced({ include_detail, detail_height, slice_height }: ImagePromptSettings): boolean {
  return include_detail && slice_height > 0 && slice_height < detail_height;
}

/** As many as are planned, as long as the height suits them. A part is about as wide as it is high, or somewhat higher. */
function screensOf(planned: number, { detail_height, detail_width }: ImagePromptSettings): number {
  const usual = Math.max(1, Math.round(detail_height / (detail_width * (4 / 3))));
  const most = Math.max(1, Math.floor(detail_height / (detail_width * 0.8)));
  return Math.max(usual, Math.min(planned, most));
}

/** “第 7 至 10 张”, and “第 10 张” alone. */
export function numbered(first: number, last: number, unit: string): string {
  return first === last ? `第 ${first} ${unit}` : `第 ${first} 至 ${last} ${unit}`;
}

export function unitOf(kind: ImageKind): string {
  return kind === 'detail' ? '屏' : '张';
}
