import type { ImagePromptSettings } from '../../../contract/images/briefs.ts';
import type { ImageKind } from '../../../contract/images/suite.ts';
import { withExtras } from './extras.ts';
import { fileNameOf } from './file-names.ts';
import { pricesIn } from './prices.ts';
import { skuGroup } from './sku-tasks.ts';
import type { Subject } from './subjects.ts';
import type { ToldProduct } from './told-product.ts';
import type { Brief } from './typed.ts';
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
  /** How many, and how large. There can be fewer tasks. */
  wanted: string;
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
export function tasksFor(product: ToldProduct, brief: Brief): TaskGroup[] {
  const { main_count, width, height, sku_count, include_detail, sets, detail_width, detail_height } = brief;
  const prices = brief.show_price === '是' ? pricesIn(brief.price_details ?? '', product.skus) : [];
  const groups: TaskGroup[] = [];
  const main = wantedSubjects('main', () => main_count, product, brief);
  if (main_count > 0) {
    const wanted = `${main_count} 张主图（${width} × ${height}）`;
    const fileOf = (number: number) => fileNameOf('main', String(number).padStart(2, '0'), brief);
    const { tasks, rest } = generalTasks('main', main.subjects, main_count);
    const named = tasks.map((task, index) => ({ ...task, file: fileOf(index + 1) }));
    groups.push({ kind: 'main', wanted, tasks: named, rest: rest && `${rest}；文件名接着编号` });
  }
  if (sku_count > 0) groups.push(skuGroup(product, brief, prices));
  if (include_detail) {
    const screens = (planned: number) => screensOf(planned, brief);
    const detail = wantedSubjects('detail', screens, product, brief, main.ideas);
    const subjects = detail.wanted === 1 ? allInOne(product, brief) : detail.subjects;
    const wanted = `${sets} 套详情长图（${detail_width} × ${detail_height}，${detail.wanted} 屏）`;
    const { tasks, rest } = generalTasks('detail', subjects, detail.wanted);
    const others = sets > 1 && `一共做 ${sets} 套：内容和文字相同，换场景、角度和配色；每套一个文件夹`;
    const common = longImage(detail.wanted, brief);
    groups.push({
      kind: 'detail',
      wanted,
      common,
      tasks,
      rest: [rest, others].filter(Boolean).join('。'),
    });
  }
  return groups;

  function generalTasks(kind: 'main' | 'detail', subjects: Subject[], count: number) {
    const shown = withExtras(kind, subjects, product, brief, prices);
    const tasks = shown.map(
      (subject, index): ImageTask => ({ ...subject, place: numbered(kind, index + 1) }),
    );
    const rest = tasks.length < count ? `${numbered(kind, tasks.length + 1, count)}：${MORE}` : '';
    return { tasks, rest };
  }
}

/** A detail image that isn't long tells the most important of all. */
function allInOne(product: ToldProduct, settings: Brief): Subject[] {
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
export function numbered(kind: ImageKind, first: number, last = first): string {
  return `第 ${first}${last === first ? '' : ` 至 ${last}`} ${kind === 'detail' ? '屏' : '张'}`;
}
