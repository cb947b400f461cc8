import { factPieces, factSentences } from '../../../contract/fact-pieces.ts';
import {
  BRIEF_CHOICES,
  type ImagePromptSettings,
  LEFT_OPEN,
  OWN_WORDS,
} from '../../../contract/image-briefs.ts';
import {
  type CountContract,
  type ImageFact,
  type ImageSlot,
  isWaiting,
} from '../../../contract/image-suite.ts';
import { NAME_FIELD } from '../../design/sop-image-director/fact-topics.ts';
import { build } from '../../design/sop-image-director/index.ts';
import { type ImagePromptMaterial, numberOf } from './materials.ts';
import { ownPhotos, photosAbout } from './photos.ts';
import { type Subject, subjectOf } from './subjects.ts';
import type { ToldProduct } from './told-product.ts';

export interface PhotographedSubject extends Subject {
  photos: ImagePromptMaterial[];
}

type Brief = Pick<ImagePromptSettings, 'angles' | 'benefits' | 'contents' | 'problem' | 'usage'>;

/** Nobody designs more images at once. */
const MOST_DESIGNED = 100;
/** Of what the seller has typed. More never fits on images, and it would take long to compare. */
const MOST_SENTENCES = 60;
const LONGEST_SENTENCE = 200;
/** Texts on a single detail image. */
const MOST_ON_ONE = 5;
/** More of them can't be told apart beside each other. */
const MOST_SPECS = 6;

/**
 * What the images of a product can show when nobody has planned them: what is known of it, designed in the same way as for the
 * program's own images, and then other views of it. The first one introduces the product.
 */
export function unplannedSubjects(
  kind: 'main' | 'detail',
  count: number,
  product: ToldProduct,
  brief: Brief,
): PhotographedSubject[] {
  const { name, photos, materials } = product;
  const isSingle = kind === 'detail' && count === 1;
  const told = designed(kind, isSingle ? MOST_ON_ONE : count, product, brief).map(image => {
    const subject = subjectOf(image, materials);
    return { ...subject, photos: photosAbout(subject.words.filter(word => word !== name).join(), photos) };
  });
  if (isSingle) return allInOne(told);
  return [
    ...told,
    ...choice(product),
    ...troubles(brief.problem, photos),
    ...angles(brief.angles, photos),
    ...views(photos),
  ];
}

/** A detail image that isn't long tells the most important of all. */
function allInOne(told: PhotographedSubject[]): PhotographedSubject[] {
  const words = told
    .filter(({ title }) => title !== '包装清单')
    .flatMap(subject => subject.words)
    .slice(0, MOST_ON_ONE);
  const picture = '整件商品占上面大半，最好认的一面朝着镜头；文字在下面一行一条';
  return told.slice(0, 1).map(first => (words.length > 1 ? { ...first, picture, layout: '', words } : first));
}

function designed(kind: 'main' | 'detail', count: number, product: ToldProduct, brief: Brief): ImageSlot[] {
  const counts = { main: 1, detail: 1, sku: 0, [kind]: Math.min(count, MOST_DESIGNED) };
  const count_contract: CountContract = {
    version: 1,
    source: { kind: 'image_brief', id: null, revision: null, digest: null },
    final_delivery: { ...counts, total: counts.main + counts.detail },
    sku_policy: 'none',
    exclusions: [],
    production: { local_final: 0, scene_card_child: 0 },
  };
  const anchor = {
    ...{ asset_id: 'main', id: 'main', path: '', name: '', sha256: '', confirmed: true },
    ...{ role: 'product_primary' as const, dimensions: { width: 0, height: 0 } },
  };
  const { images } = build({ facts: factsOf(product, brief), sources: [anchor], count_contract });
  return images.filter(image => image.kind === kind && !isWaiting(image));
}

function factsOf({ name, facts, skus }: ToldProduct, { benefits, usage, contents }: Brief): ImageFact[] {
  const general = facts.filter(({ only }) => only.length === 0);
  // What differs from SKU to SKU is told with each of them.
  const packages = new Set(skus.map(sku => sku.contents));
  const inPackage = contents || (packages.size === 1 ? [...packages][0] : '');
  const typed = [
    [NAME_FIELD, name],
    ['特点', shortened(benefits)],
    ['用途', shortened(usage)],
    ['包装清单', factSentences(inPackage).length === 1 ? shortened(inPackage) : ''],
  ] as const;
  return [
    ...typed
      .filter(([, value]) => value)
      .map(([field, value]) => ({ id: `typed-${field}`, field, value, status: 'confirmed' as const })),
    ...general,
  ];
}

function shortened(text = ''): string {
  const sentences = factSentences(text).filter(({ length }) => length <= LONGEST_SENTENCE);
  return sentences.slice(0, MOST_SENTENCES).join('；');
}

/** Those that have photos of their own. Of others, nobody would know how they look beside each other. */
function choice({ skus, photos }: ToldProduct): PhotographedSubject[] {
  const shown = [...Map.groupBy(skus, sku => ownPhotos(sku, photos)[0])].flatMap(([photo, rows]) =>
    photo ? [{ photo, values: valuesOfAll(rows.map(({ text }) => text.split(' / '))) }] : [],
  );
  // Of "白色 / 大号" and "蓝色 / 大号", the colours make the difference.
  const same = valuesOfAll(shown.map(({ values }) => values));
  const words = shown.map(({ values }) => values.filter(value => !same.includes(value)).join(' / '));
  const isClear = words.every(word => word !== '') && new Set(words).size === words.length;
  if (!isClear || words.length < 2 || words.length > MOST_SPECS) return [];
  const picture = '各款并排，角度、大小和光线一致，文字写在各自下方';
  return [{ title: '可选款式', picture, words, photos: shown.map(({ photo }) => photo) }];
}

/** "黑色" of "黑色 / 15" and "黑色 / 16". */
function valuesOfAll([first = [], ...others]: string[][]): string[] {
  return first.filter(value => others.every(values => values.includes(value)));
}

function troubles(problem = '', photos: ImagePromptMaterial[]): PhotographedSubject[] {
  return factPieces(shortened(problem)).map(trouble => ({
    title: trouble,
    picture: '左右两格，同一个地方：左边没有这件商品，看得出这个麻烦；右边用上了它，麻烦没有了',
    words: [],
    photos: photos.slice(0, 1),
  }));
}

const ANGLES: Readonly<Record<(typeof BRIEF_CHOICES.angles)[number], string>> = {
  正面: '商品正对镜头，左右对称',
  斜侧面: '商品转过约四十五度，两个面都看得清',
  侧面: '商品侧面正对镜头，看得清厚薄和轮廓',
  俯视: '从上往下看，看得清上面或里面',
  平视: '镜头和商品一样高，底边是一条水平线',
  局部细节: '把做工最清楚的一处放大，占满画面',
  [OWN_WORDS]: '',
  [LEFT_OPEN]: '',
};

/** Those that the seller has chosen. */
function angles(chosen: string[], photos: ImagePromptMaterial[]): PhotographedSubject[] {
  return BRIEF_CHOICES.angles
    .filter(angle => chosen.includes(angle) && ANGLES[angle] !== '')
    .map(angle => ({
      title: angle,
      picture: `${ANGLES[angle]}；照片没拍到这一面，就用最接近的角度`,
      words: [],
      photos: photos.slice(0, 3),
    }));
}

/** These need nothing but photos, and show nothing that isn't in them. */
function views([main, ...others]: ImagePromptMaterial[]): PhotographedSubject[] {
  if (!main) return [];
  const view = (title: string, picture: string, photo = main) => {
    return { title, picture, words: [], photos: [photo] };
  };
  const general = others.filter(({ sku_ids }) => sku_ids.length === 0);
  const seen = general.map(photo =>
    view(`照片 ${numberOf(photo)} 的角度`, '角度、远近和商品的样子照这张照片，背景换成素净的浅色', photo),
  );
  const near = general.map(photo =>
    view(`照片 ${numberOf(photo)} 的细节`, '把这张照片里最值得看的一处放大，占满画面', photo),
  );
  return [
    view('使用场景', '商品放在平时用它的地方，占画面一半以上；周围的东西不超过三件，都不比它显眼'),
    ...seen.slice(0, 2),
    view('局部细节', '把照片里做工最清楚的一处放大，占满画面，看得清纹理'),
    ...seen.slice(2),
    ...(near.length > 0 ? near : [view('另一处细节', '换一处放大，和上一张近景不重复')]),
    view('留白', '商品靠画面一侧，另一侧是整块素净的空白'),
    view('深浅对比', '角度和第一张相同，背景换成和商品深浅相反的纯色'),
    view('侧光', '一束光从侧面照来，看得出表面的起伏；背景暗一些，商品仍然清楚'),
  ];
}
