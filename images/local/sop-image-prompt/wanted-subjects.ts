import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import type { ImageRole } from '../../../contract/image-suite.ts';
import { grouped, MOST_LINES, message } from '../../design/sop-image-director/messages.ts';
import { ROLE_LABELS } from '../../design/sop-image-director/roles.ts';
import { numberOf } from './materials.ts';
import { generalPhotos, ownPhotos } from './photos.ts';
import { requestedIdeas } from './requested.ts';
import { type Idea, plannedIdea, type Subject, subjectOf } from './subjects.ts';
import { toldIdeas } from './told-ideas.ts';
import type { ToldProduct } from './told-product.ts';

/** Read last, in this order. */
const LAST: ImageRole[] = ['specification', 'package', 'notice'];
/** So few main images are all about the product itself. */
const FEW = 3;
/** More of them can't be told apart beside each other. */
const MOST_SPECS = 6;

/**
 * What the images of one kind show: first as they are planned, and then what else is known of the product. There can be fewer
 * than wanted. What other images show already comes only where there is room.
 */
export function wantedSubjects(
  kind: 'main' | 'detail',
  count: (planned: number) => number,
  product: ToldProduct,
  settings: ImagePromptSettings,
  elsewhere: Idea[] = [],
): { ideas: Idea[]; subjects: Subject[]; wanted: number } {
  const requested = requestedIdeas(kind, product, settings);
  const known = tabled(kind, knownIdeas(kind, product, settings));
  const all = distinct([...known, ...choice(product), ...requested, ...views(product)]);
  const wanted = count(all.filter(({ is_planned }) => is_planned).length);

  const shown = new Set(elsewhere.flatMap(({ lines }) => lines));
  // What a scene takes the place of stands on the detail image.
  const hasScene = kind === 'main' && settings.include_detail && wanted > FEW;
  const scene = hasScene ? all.find(({ role }) => role === 'usage') : undefined;
  const rankOf = (idea: Idea) => {
    const { role, lines, is_planned } = idea;
    if (role === 'hero' || requested.includes(idea)) return 0;
    if (is_planned || idea === scene) return 1;
    if (lines.length === 0) return 5;
    const isShown = lines.every(line => shown.has(line));
    return (role === 'benefit' || role === 'comparison' ? 2 : 3) + (isShown ? 1 : 0);
  };
  const chosen = new Set(all.toSorted((one, other) => rankOf(one) - rankOf(other)).slice(0, wanted));
  const ideas = inReadingOrder(all.filter(idea => chosen.has(idea)));
  return { ideas, subjects: ideas.map(idea => subjectOf(idea, product)), wanted };
}

function knownIdeas(kind: 'main' | 'detail', product: ToldProduct, settings: ImagePromptSettings): Idea[] {
  const planned = product.images
    .filter(image => image.kind === kind)
    .toSorted((one, other) => one.order - other.order)
    .map(image => plannedIdea(image, product));
  // The planned images have introduced the product already.
  const told = toldIdeas(kind, product, settings).filter(
    ({ role }) => planned.length === 0 || role !== 'hero',
  );
  return [...planned, ...told].map(idea => withFields(idea, product));
}

/** Images about the same stand together. */
function inReadingOrder(ideas: Idea[]): Idea[] {
  const place = ([role]: [ImageRole, Idea[]]) => LAST.indexOf(role);
  return [...Map.groupBy(ideas, ({ role }) => role)]
    .toSorted((one, other) => place(one) - place(other))
    .flatMap(([, some]) => some);
}

/** Nobody knows what "ABS" is about. */
function withFields(idea: Idea, { facts }: ToldProduct): Idea {
  const withField = (line: string) => {
    const fact = /\p{Script=Han}/u.test(line) ? undefined : facts.find(({ value }) => value === line);
    return fact ? `${fact.field}：${line}` : line;
  };
  return { ...idea, lines: idea.lines.map(withField) };
}

const LABELLED = /^[^：]{1,6}：/;
/** "材质：ABS" and "材质：TPU", but not "面料：亚麻". */
const CODE = /^[^：]{1,6}：\P{Script=Han}+$/u;
/** Of these, no image shows more than the text says. */
const SAYING: ImageRole[] = ['benefit', 'compatibility', 'specification'];

/** "容量：500ml" says too little for an image of its own. Such facts stand together. */
function tabled(kind: 'main' | 'detail', ideas: Idea[]): Idea[] {
  const isFact = ({ role, lines, picture }: Idea) =>
    !picture &&
    lines.length > 0 &&
    role !== 'dimensions' &&
    lines.every(line => (SAYING.includes(role) ? LABELLED : CODE).test(line));
  const others = ideas.filter(idea => !isFact(idea));
  const said = new Set(others.flatMap(({ lines }) => lines));
  const facts = ideas.filter(isFact);
  const rows = [...new Set(facts.flatMap(({ lines }) => lines))].filter(line => !said.has(line));
  // On a main image, a single one doesn't sell anything.
  if (kind === 'main' && rows.length === 1) return others;
  const is_planned = facts.some(fact => fact.is_planned);
  const tables = grouped(
    rows.map(line => message('specification', [line], [])),
    MOST_LINES,
  );
  return [
    ...others,
    ...tables.map(({ role, lines }) => ({ role, lines, is_planned, title: ROLE_LABELS[role] })),
  ];
}

/** Without those that say nothing new. What the seller has planned without a text stays. */
function distinct(ideas: Idea[]): Idea[] {
  const said: string[] = [];
  const titles = new Set<string>();
  return ideas.filter(({ title, lines, picture, is_planned }) => {
    const isSaid = (line: string) =>
      said.some(other => other.includes(line) || (other.length > 3 && line.includes(other)));
    const isNew = lines.length > 0 ? picture || !lines.every(isSaid) : is_planned || !titles.has(title);
    said.push(...lines);
    titles.add(title);
    return isNew;
  });
}

/** Those that have photos of their own. Of others, nobody would know how they look beside each other. */
function choice({ skus, photos }: ToldProduct): Idea[] {
  const shown = [...Map.groupBy(skus, sku => ownPhotos(sku, photos)[0])].flatMap(([photo, rows]) =>
    photo ? [{ photo, values: valuesOfAll(rows.map(({ text }) => text.split(/[/\s]+/))) }] : [],
  );
  // Of "白色 / 大号" and "蓝色 / 大号", the colours make the difference.
  const same = valuesOfAll(shown.map(({ values }) => values));
  const lines = shown.map(({ values }) => values.filter(value => !same.includes(value)).join(' / '));
  const isClear = lines.every(line => line !== '') && new Set(lines).size === lines.length;
  if (!isClear || lines.length < 2 || lines.length > MOST_SPECS) return [];
  const picture = '各款并排，角度、大小和光线一致，文字写在各自下方';
  return [{ role: 'comparison', title: '可选款式', picture, lines, photos: shown.map(({ photo }) => photo) }];
}

/** "黑色" of "黑色 / 15" and "黑色 / 16". */
function valuesOfAll([first = [], ...others]: string[][]): string[] {
  return first.filter(value => others.every(values => values.includes(value)));
}

/** These need nothing but photos, and show nothing that isn't in them. */
function views({ photos }: ToldProduct): Idea[] {
  const [main, ...others] = generalPhotos(photos);
  if (!main) return [];
  const view = (title: string, picture: string, ...shown: typeof photos): Idea => {
    return { role: 'detail', title, picture, lines: [], photos: shown };
  };
  return [
    view('使用场景', '商品正用着，地方一眼认得出', main),
    ...others.map(photo => view(`照片 ${numberOf(photo)} 的角度`, '角度和远近照这张照片', photo)),
    view('商品细节', '近景，做工最清楚的一处占满画面', main, ...others),
  ];
}
