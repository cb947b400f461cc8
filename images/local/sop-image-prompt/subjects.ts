import { factPieces, fitsLine } from '../../../contract/fact-pieces.ts';
import {
  DETAIL_TITLES,
  type DetailType,
  type ImageRole,
  type ImageSlot,
  KIND_NAMES,
  type ThemeKind,
} from '../../../contract/image-suite.ts';
import { linesOf } from '../../../contract/image-texts.ts';
import { isName } from '../../design/sop-image-director/messages.ts';
import { ROLE_LABELS } from '../../design/sop-image-director/roles.ts';
import { type ImagePromptMaterial, numberOf } from './materials.ts';
import { generalPhotos, photosNamedIn } from './photos.ts';
import type { ToldProduct } from './told-product.ts';

/** What an image is about. */
export interface Idea {
  role: ImageRole;
  title: string;
  lines: string[];
  /** Where these are missing, they follow from the role and the lines. */
  picture?: string;
  photos?: ImagePromptMaterial[];
  is_planned?: boolean;
  /** Where its texts stand that aren't known here. */
  text_source?: string;
}

/** One image, in the words of somebody who briefs a designer. */
export interface Subject extends Pick<Idea, 'title' | 'text_source'> {
  picture: string;
  /** Exactly these stand on it. */
  words: string[];
  photos: ImagePromptMaterial[];
}

/** How a silent motor or a waistband is shown, only a designer with the photos knows. */
const OPEN = '商品占大半画面，让人一眼明白这句话';
const WHOLE = '整件商品入画，最好认的一面朝着镜头';
const PICTURES: Partial<Record<ImageRole, string>> = {
  material: '近景，看得清表面的纹理和做工',
  dimensions: '整件商品摆正，文字在旁边一行一条',
  specification: '整件商品在一侧，文字在另一侧一行一条',
  steps: '一句话一格，按先后排',
  package: '照片里有的平放开，互不遮挡',
  notice: '文字为主，一行一条；商品放在一角',
};
/** For these, the main photo may not show what they are about. */
const SEARCHED: ImageRole[] = ['material', 'steps', 'package'];

/** Such as 平台/标准主图. */
const BEFORE_NAME = /^.*\//;
/** A longer text is read in several lines. In characters. */
const LONGEST_IN_ONE = 12;
/** "上班" is a scene and no headline. */
const LONGEST_SCENE = 6;

export function subjectOf(idea: Idea, { photos }: ToldProduct): Subject {
  const { title, text_source, picture, photos: chosen } = idea;
  const usual = usualSubject(idea, photos);
  return { ...usual, title, text_source, picture: picture ?? usual.picture, photos: chosen ?? usual.photos };
}

function usualSubject({ role, lines }: Idea, photos: ImagePromptMaterial[]): Omit<Subject, 'title'> {
  const { [role]: picture } = PICTURES;
  const main = photos.slice(0, 1);
  if (lines.length === 0) return { picture: picture ?? WHOLE, words: [], photos: main };
  if (role === 'usage' && lines.every(({ length }) => length <= LONGEST_SCENE))
    return { picture: `画出这个使用场景：${lines.join('、')}`, words: [], photos: main };

  const [line = '', ...others] = lines;
  const words = others.length === 0 && !fitsLine(line, LONGEST_IN_ONE) ? factPieces(line) : lines;
  if (picture && !SEARCHED.includes(role)) return { picture, words, photos: main };
  const named = photosNamedIn(lines.join(), photos);
  if (named.length === 0) return { picture: picture ?? OPEN, words, photos: generalPhotos(photos) };
  const place = `让照片 ${named.map(numberOf).join('、')} 拍到的那一处最显眼`;
  return { picture: picture ?? place, words, photos: [...new Set([...main, ...named])] };
}

const THEMES: Record<ThemeKind, ImageRole> = {
  scene: 'usage',
  product_detail: 'detail',
  selling_point: 'benefit',
  function_value: 'benefit',
};
const DETAILS: Record<DetailType, ImageRole> = {
  ...{ D1: 'hero', D2: 'benefit', D3: 'usage', D4: 'detail' },
  ...{ D5: 'comparison', D6: 'steps', D7: 'material', D8: 'package' },
};
const SPECS = '各个规格并排，文字写在各自下方；大小的差别照规格上的数字';
const T1 = '上半部分是整件商品，下半部分并排三格小图，每格配一句文字；最下面一行是总结';

/** A planned image for somebody who has only the photos. */
export function plannedIdea(image: ImageSlot, product: ToldProduct): Idea {
  const { reference_ids, manual_theme, copy, recipe } = image;
  const main = recipe?.planning_primary_asset_id ?? image.planning_primary_asset_id ?? product.photos[0]?.id;
  const planned = product.materials.filter(({ id }) => reference_ids.includes(id));
  const about = aboutOf(image, product);
  // A headline such as “使用场景” says nothing.
  const lines = linesOf(copy).filter(line => line !== product.name && line !== about.title);
  return {
    ...{ ...about, lines, is_planned: true },
    ...(manual_theme && { picture: themeOf(manual_theme) }),
    // The main photo is taken for all images, and any other one was chosen for this one.
    ...(planned.some(({ id }) => id !== main) && { photos: planned }),
  };
}

export function themeOf(theme: string): string {
  return `按这个想法画：${theme}`;
}

function aboutOf(image: ImageSlot, { materials }: ToldProduct): Omit<Idea, 'lines'> {
  const { kind, image_type, recipe = {}, role_label = KIND_NAMES[kind] } = image;
  const { design, detail_type, theme_kind, template_id, background = '', cards = [] } = recipe;
  const title = role_label.replace(BEFORE_NAME, '');
  if (design && isName(design.evidence_binding)) return { role: 'hero', title: '商品总览' };
  // Designers know no “营销主图”.
  if (design?.role === 'marketing_hero') return { role: 'benefit', title: ROLE_LABELS.benefit };
  if (design) return { role: design.role, title };
  if (detail_type)
    return {
      ...{ role: DETAILS[detail_type], title: DETAIL_TITLES[detail_type] },
      ...(detail_type === 'D5' && { picture: SPECS }),
    };
  if (theme_kind) return { role: THEMES[theme_kind], title: ROLE_LABELS[THEMES[theme_kind]] };
  if (template_id === 'T1') {
    const shown = cards.flatMap(({ asset_id }) => materials.filter(({ id }) => id === asset_id));
    const order =
      shown.length === cards.length ? `；三格从左到右照照片 ${shown.map(numberOf).join('、')}` : '';
    return {
      role: 'marketing_hero',
      title: '营销主图',
      picture: `${T1}${order}`,
      ...(order && { photos: shown }),
    };
  }
  if (image_type === 'standard_hero') {
    const isGrey = background === '#f5f5f5';
    const picture = `${WHOLE}；背景${isGrey ? '浅灰，商品几乎占满画面' : '纯白'}`;
    return { role: 'hero', title: isGrey ? '浅灰底主图' : '标准主图', picture };
  }
  return { role: 'benefit', title, picture: image.scene };
}
