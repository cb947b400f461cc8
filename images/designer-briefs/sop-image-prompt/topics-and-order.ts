import type { ImageRole } from '../../../contract/images/planned-image.ts';
import { ROLE_LABELS } from '../../design/sop-image-director/roles.ts';
import { numberOf } from './exported-photo-names.ts';
import type { ToldProduct, ToldSku } from './facts-for-designers.ts';
import {
  generalPhotos,
  hasName,
  isLimited,
  isNamed,
  nameOf,
  photosNamedIn,
} from './main-and-named-photos.ts';
import { type Idea, plannedIdea, type Subject, subjectOf } from './picture-descriptions.ts';
import { requestedIdeas } from './requested-images.ts';
import type { Brief } from './sort-typed-wishes.ts';
import { toldIdeas } from './topics-from-facts.ts';

/** Read last, in this order. What the seller wants there comes behind all of it. */
const LAST = ['specification', 'package', 'notice', 'last'];
/** So few main images are all about the product itself. */
const FEW = 3;
/** More of them can't be told apart beside each other. */
const MOST_SPECS = 6;
const MOST_ROWS = { main: 4, detail: 8 };

/**
 * What the images of one kind show: first as they are planned, and then what else is known of the product. There can be fewer
 * than wanted. What other images show already comes only where there is room.
 */
export function wantedSubjects(
  kind: 'main' | 'detail',
  count: (planned: number) => number,
  product: ToldProduct,
  brief: Brief,
  elsewhere: Idea[] = [],
): { ideas: Idea[]; subjects: Subject[]; wanted: number } {
  const requested = requestedIdeas(kind, product, brief);
  const asked = requested.flatMap(({ lines }) => lines);
  const others = knownIdeas(kind, product, brief).flatMap(idea => {
    const lines = idea.lines.filter(line => !asked.includes(line));
    return lines.length > 0 || idea.lines.length === 0 ? { ...idea, lines } : [];
  });
  const known = tabled(kind, others, product);
  const told = [...known, ...choice(kind, product), ...requested];
  const all = distinct([...told, ...views(product, told)], product.name);
  const wanted = count(all.filter(({ is_planned }) => is_planned).length);

  const shown = new Set(elsewhere.flatMap(({ lines }) => lines));
  // What a scene takes the place of stands on the detail image.
  const hasScene = kind === 'main' && brief.include_detail && wanted > FEW;
  const scene = hasScene ? all.find(({ role }) => role === 'usage') : undefined;
  const rankOf = (idea: Idea) => {
    const { role, lines, is_planned } = idea;
    if (role === 'hero' || requested.includes(idea)) return 0;
    if (is_planned || idea === scene) return 1;
    const isShown = lines.every(line => shown.has(line));
    return (role === 'benefit' || role === 'comparison' ? 2 : 3) + (isShown ? 1 : 0);
  };
  const best = all.toSorted((one, other) => rankOf(one) - rankOf(other)).slice(0, wanted);
  const chosen = all.filter(idea => best.includes(idea));
  // Images about the same stand together.
  const byRole = Map.groupBy(chosen, ({ role, is_last }) => (is_last ? 'last' : role));
  const ideas = [...byRole]
    .toSorted(([one], [other]) => LAST.indexOf(one) - LAST.indexOf(other))
    .flatMap(([, some]) => some);
  // What main images show already is shown in another way.
  const subjects = ideas.map((idea, index) => subjectOf(idea, product, index + Math.sign(elsewhere.length)));
  return { ideas, subjects, wanted };
}

function knownIdeas(kind: 'main' | 'detail', product: ToldProduct, brief: Brief): Idea[] {
  const planned = product.images
    .filter(image => image.kind === kind)
    .toSorted((one, other) => one.order - other.order)
    .map(image => plannedIdea(image, product));
  const told = toldIdeas(kind, product, brief);
  // Many steps have no room on a planned main image, and the last one alone would mislead.
  const steps = told.filter(({ role }) => role === 'steps').map(({ lines }) => lines);
  const whole = planned.map(idea => ({
    ...idea,
    lines: steps.find(lines => lines.includes(String(idea.lines))) ?? idea.lines,
  }));
  // The planned images have introduced the product already.
  return planned.length > 0 ? [...whole, ...told.slice(1)] : told;
}

const LABELLED = /^[^：]{1,6}：/;
/** "ABS" and "主要成份：水、香精" are read, and not looked at. */
const READ = /^(?:[^：]{1,6}：)?\P{Script=Han}+$|^[^：]*[成配][分份料]：.*、/u;
/** Of these, no image shows more than the text says. */
const SAYING: ImageRole[] = ['benefit', 'compatibility', 'specification'];

/** "容量：500ml" says too little for an image of its own. Such facts stand together. */
function tabled(kind: 'main' | 'detail', ideas: Idea[], { facts }: ToldProduct): Idea[] {
  const isRow = ({ role, lines, picture }: Idea) =>
    !picture &&
    lines.length > 0 &&
    role !== 'dimensions' &&
    lines.every(line => READ.test(line) || (SAYING.includes(role) && LABELLED.test(line)));
  const { true: found = [], false: others = [] } = Object.groupBy(ideas, idea => `${isRow(idea)}`);
  const withField = (line: string) => {
    const field = facts.find(({ value }) => value === line)?.field;
    return field ? `${field}：${line}` : line;
  };
  const all = [...new Set(found.flatMap(({ lines }) => lines.map(withField)))];
  const said = others.flatMap(({ lines }) => lines);
  const rows = all.filter(row => !said.some(line => row.endsWith(line)));
  // On a main image, a single one doesn't sell anything.
  if (kind === 'main' && rows.length === 1) return others;
  const role = 'specification';
  const table = { role, title: ROLE_LABELS[role], is_planned: found.some(idea => idea.is_planned) } as const;
  const count = Math.ceil(rows.length / MOST_ROWS[kind]);
  const tables = Object.values(Object.groupBy(rows, (_, index) => Math.floor((index * count) / rows.length)));
  return [...others, ...tables.map((lines = []) => ({ ...table, lines }))];
}

/** Without those that say nothing new. What the seller has planned without a text stays. */
function distinct(ideas: Idea[], name: string): Idea[] {
  const said: string[] = [];
  const titles = new Set<string>();
  return ideas.filter(({ title, lines, picture, is_planned }) => {
    const isSaid = (line: string) => name.endsWith(line) || said.some(other => other.includes(line));
    const isNew = lines.length > 0 ? picture || !lines.every(isSaid) : is_planned || !titles.has(title);
    said.push(...lines);
    titles.add(title);
    return isNew;
  });
}

/** Beside each other, as long as each has a photo of its own. One that is missing would seem not to be on sale. */
function choice(kind: 'main' | 'detail', { skus, photos }: ToldProduct): Idea[] {
  const groups = [...Map.groupBy(skus, ({ id }) => photos.find(({ sku_ids }) => sku_ids.includes(id)))];
  const shown = groups.flatMap(([photo]) => photo ?? []);
  const has = (word: string) => (sku: ToldSku) => sku.text.split(' ').includes(word);
  // Of "白色 大号" and "蓝色 大号", the colours make the difference.
  const lines = groups.map(([, [first, ...others]]) => {
    const words = first?.text.split(' ') ?? [];
    return words.filter(word => others.every(has(word)) && !skus.every(has(word))).join(' ');
  });
  const isClear = lines.every(line => line !== '') && new Set(lines).size === lines.length;
  const picture = '各款并排，角度和光线一致，大小照实物；文字写在各自下方';
  const comparison = { role: 'comparison', title: '可选款式', picture, photos: shown } as const;
  if (shown.length > 1 && shown.length === groups.length && isClear && lines.length <= MOST_SPECS)
    return [{ ...comparison, lines }];
  const texts = skus.map(({ text }) => text);
  // One photo can show them all.
  if (shown.length === 1 && groups.length === 1 && skus.length > 1 && skus.length <= MOST_SPECS)
    return [{ ...comparison, lines: texts }];
  const isList = kind === 'detail' && skus.length > 1 && skus.length <= MOST_ROWS.detail;
  return isList ? [{ role: 'specification', title: '可选规格', lines: texts }] : [];
}

/** These need nothing but photos, and show nothing that isn't in them. A photo that illustrates a text was shown already. */
function views({ photos }: ToldProduct, told: Idea[]): Idea[] {
  const [main, ...rest] = generalPhotos(photos);
  if (!main) return [];
  const others = rest.filter(photo => !isLimited(photo));
  const said = told.flatMap(({ lines }) => lines).join('；');
  const shown = [...photosNamedIn(said, photos), ...told.flatMap(idea => idea.photos ?? [])];
  const further = others.filter(photo => !shown.includes(photo) && !said.includes(nameOf(photo)));
  const view = (title: string, picture: string, ...photos: ToldProduct['photos']): Idea => {
    return { role: 'detail', title, picture, lines: [], photos };
  };
  return [
    view('使用场景', '商品正用着，放在平时用它的地方', main, ...further.filter(isNamed)),
    ...further.map(photo =>
      view(
        hasName(photo) ? nameOf(photo) : `照片 ${numberOf(photo)} 的角度`,
        '照这张照片的样子拍清楚',
        photo,
      ),
    ),
    ...(others.every(isNamed) ? [view('商品细节', '近景，做工最清楚的一处占满画面', main)] : []),
  ];
}
