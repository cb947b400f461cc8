import type { ImageKind } from '../../../contract/images/planned-image.ts';
import type { ToldProduct } from './facts-for-designers.ts';
import { fileNameOf } from './finished-image-names.ts';
import { longImage, screensOf } from './long-detail-image.ts';
import { withExtras } from './name-price-and-note.ts';
import type { Subject } from './picture-descriptions.ts';
import { pricesIn } from './price-of-each-sku.ts';
import { skuGroup } from './sku-images-to-draw.ts';
import type { Brief } from './sort-typed-wishes.ts';
import { wantedSubjects } from './topics-and-order.ts';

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

/** “第 7 至 10 张”, and “第 10 张” alone. */
export function numbered(kind: ImageKind, first: number, last = first): string {
  return `第 ${first}${last === first ? '' : ` 至 ${last}`} ${kind === 'detail' ? '屏' : '张'}`;
}
