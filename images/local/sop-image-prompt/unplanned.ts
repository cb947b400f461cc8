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
import type { ImagePromptMaterial } from './materials.ts';
import { photosAbout } from './photos.ts';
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
  const { photos, materials } = product;
  const [first, ...others] = designed(kind, count, product, brief).map(image => {
    const subject = subjectOf(image, materials);
    return { ...subject, photos: photosAbout(subject.words.join(), photos) };
  });
  return [
    ...(first ? [first] : []),
    ...others,
    ...specs(product),
    ...troubles(brief.problem, photos),
    ...angles(brief.angles, photos),
    ...views(photos),
  ];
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
  const general = facts.filter(({ field, only }) => only.length === 0 && field !== NAME_FIELD);
  // What differs from SKU to SKU is told with each of them.
  const packages = new Set(skus.map(sku => sku.contents));
  const inPackage = contents || (packages.size === 1 ? [...packages][0] : '');
  const typed = [
    [NAME_FIELD, name],
    ['特点', shortened(benefits)],
    ['用途', shortened(usage)],
    ['包装清单', factSentences(inPackage).length === 1 ? inPackage : ''],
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

function specs({ skus, photos }: ToldProduct): PhotographedSubject[] {
  const words = [...new Set(skus.map(({ text }) => text).filter(text => text !== ''))];
  if (words.length < 2 || words.length > MOST_SPECS) return [];
  const own = photos.filter(({ sku_ids }) => sku_ids.length > 0);
  const picture = '各个规格并排，角度相同，文字写在各自下方；大小的差别照规格上的数字，没有数字就画一样大';
  return [
    { title: '规格', picture, words, photos: own.length > 0 ? own : photosAbout(words.join(), photos) },
  ];
}

function troubles(problem = '', photos: ImagePromptMaterial[]): PhotographedSubject[] {
  return factPieces(shortened(problem)).map(trouble => ({
    title: '解决的问题',
    picture: `左右两格，同一个地方：左边没有这件商品，看得出“${trouble}”；右边用上了它，麻烦没有了`,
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
function views(photos: ImagePromptMaterial[]): PhotographedSubject[] {
  const [main, ...others] = photos;
  const alone = (title: string, picture: string) => ({
    title,
    picture,
    words: [],
    photos: main ? [main] : [],
  });
  const seen = others
    .filter(({ sku_ids }) => sku_ids.length === 0)
    .map(photo => ({
      title: '换个角度',
      picture: '角度、远近和商品的样子照这张照片，背景换成素净的浅色',
      words: [],
      photos: [photo],
    }));
  return [
    alone('平时的样子', '商品放在平时用它的地方，占画面一半以上；周围的东西不超过三件，都不比它显眼'),
    ...seen.slice(0, 2),
    alone('局部近景', '把照片里做工最清楚的一处放大，占满画面，看得清纹理'),
    ...seen.slice(2),
    alone('留白', '商品靠画面一侧，另一侧是整块素净的空白'),
    alone('深浅对比', '角度和第一张相同，背景换成和商品深浅相反的纯色'),
    alone('侧光', '一束光从侧面照来，看得出表面的起伏；背景暗一些，商品仍然清楚'),
  ];
}
