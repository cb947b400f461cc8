import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import type { ImageKind } from '../../../contract/image-suite.ts';
import { shownPrices, withExtras } from './extras.ts';
import type { ToldPrice } from './prices.ts';
import { skuGroup } from './sku-tasks.ts';
import type { ToldProduct } from './told-product.ts';
import type { PhotographedSubject } from './unplanned.ts';
import { newSubjects, plannedSubjects } from './wanted-subjects.ts';

/** One image, as whoever draws it has to know it. */
export interface ImageTask extends PhotographedSubject {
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

const MORE = '从前面选一张的内容，换角度、远近或场景再画，不加文字；照片同那一张';

/** What has to be drawn, each image by itself: first as it is planned, and then from what else is known of the product. */
export function tasksFor(product: ToldProduct, settings: ImagePromptSettings): TaskGroup[] {
  const { main_count, sku_count, include_detail } = settings;
  const prices = shownPrices(product, settings);
  // A price for "其他" means nothing on an image of all SKUs.
  const isForAll = sku_count === 0 || prices.every(({ skus }) => skus.length === 0);
  const general = isForAll ? prices : [];
  return [
    main_count > 0 && mainGroup(product, settings, general),
    sku_count > 0 && skuGroup(product, settings, prices),
    include_detail && detailGroup(product, settings, general),
  ].filter(group => group !== false);
}

function mainGroup(product: ToldProduct, settings: ImagePromptSettings, prices: ToldPrice[]): TaskGroup {
  const { main_count: count } = settings;
  const planned = plannedSubjects('main', product);
  const subjects = [...planned, ...newSubjects('main', count, planned, product, settings)].slice(0, count);
  return {
    kind: 'main',
    tasks: withExtras('main', subjects, product, settings, prices).map((subject, index) => ({
      ...subject,
      place: `第 ${index + 1} 张`,
      file: `主图_${String(index + 1).padStart(2, '0')}`,
    })),
    ...(subjects.length < count && {
      rest: `${numbered(subjects.length + 1, count, '张')}：${MORE}，文件名接着编号`,
    }),
  };
}

/** A long image is read from top to bottom: what the product is comes first, and what to heed comes last. */
function detailGroup(product: ToldProduct, settings: ImagePromptSettings, prices: ToldPrice[]): TaskGroup {
  const { sets } = settings;
  const wanted = plannedSubjects('detail', product);
  const count = screensOf(wanted.length, settings);
  const planned = wanted.slice(0, count);
  const further = newSubjects('detail', count, planned, product, settings).slice(0, count - planned.length);
  const all = [...planned, ...further];
  const isLast = ({ title }: PhotographedSubject) => LAST_TITLES.includes(title);
  const rest = [
    ...(all.length < count ? [`${numbered(all.length + 1, count, '屏')}：${MORE}`] : []),
    ...(sets > 1 ? [`一共做 ${sets} 套：内容和文字相同，换场景、角度和配色；每套一个文件夹`] : []),
  ];
  const subjects = further.length > 0 ? [...all.filter(one => !isLast(one)), ...all.filter(isLast)] : all;
  return {
    kind: 'detail',
    common: longImage(count, settings),
    tasks: withExtras('detail', subjects, product, settings, prices).map((subject, index) => ({
      ...subject,
      place: `第 ${index + 1} 屏`,
    })),
    ...(rest.length > 0 && { rest: rest.join('。') }),
  };
}

/** How its parts become one image, and its files. */
function longImage(screens: number, settings: ImagePromptSettings): string {
  const { detail_width, detail_height, slice_height, file_naming, format } = settings;
  const isCut = slice_height > 0 && slice_height < detail_height;
  const each = detail_height / screens;
  const isEven = Number.isInteger(isCut ? each / slice_height : each);
  const height = isEven ? `每屏高 ${each}` : `各屏高度按内容定，总高 ${detail_height}`;
  const cut = `按${detail_width}*${slice_height}顺序切片，末片保留剩余高度，不拉伸`;
  const name = `文件名：详情图${isCut ? '_01' : ''}.${format.toLowerCase()}${isCut ? ' 起，从上往下编号' : ''}`;
  return [
    ...(screens > 1 ? [`从上往下接成一张长图，${height}`] : []),
    isCut ? cut : '不切片',
    ...(file_naming ? [] : [name]),
  ].join('；');
}

const LAST_TITLES = ['包装清单', '包装售后', '注意事项'];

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
