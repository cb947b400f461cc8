import type { DetailType, ImageRole, ImageSlot, ThemeKind } from '../../../contract/images/planned-image.ts';
import { linesOf } from '../../../contract/images/texts.ts';
import { factPieces, fitsLine } from '../../../contract/products/fact-pieces.ts';
import { isFeature, isForbidden } from '../../design/sop-image-director/fact-topics.ts';
import { isName } from '../../design/sop-image-director/messages.ts';
import { ROLE_LABELS } from '../../design/sop-image-director/roles.ts';
import type { ImagePromptMaterial } from './exported-files.ts';
import { numberOf } from './exported-photo-names.ts';
import type { ToldFact, ToldProduct } from './facts-for-designers.ts';
import { generalPhotos, isLimited, MOST_OPEN, photosNamedIn } from './main-and-named-photos.ts';

/** What an image is about. */
export interface Idea {
  role: ImageRole;
  title: string;
  lines: string[];
  /** Where these are missing, they follow from the role and the lines. */
  picture?: string;
  photos?: ImagePromptMaterial[];
  is_planned?: boolean;
  /** Whether the seller wants it to be the last one. */
  is_last?: boolean;
  /** Where its texts stand that aren't known here. */
  text_source?: string;
}

/** One image, in the words of somebody who briefs a designer. */
export interface Subject extends Pick<Idea, 'title' | 'text_source'> {
  picture: string;
  /** Exactly these stand on it. */
  words: string[];
  photos: ImagePromptMaterial[];
  /** What the seller wants of this image. */
  wishes?: string[];
}

export const HERO_TITLES = { main: '标准主图', detail: '商品总览' };

/** In turn, so that no image looks like the one before it. */
const LOOKS = ['整件商品入画', '商品占大半画面', '商品正用着'];
/** How a silent motor or a waistband is shown, only a designer with the photos knows. */
const OPEN = '让人一眼明白这句话';
const SCENE = '商品正用在文字说的地方，挑最好认的一处';
const WHOLE = '整件商品入画，最好认的一面朝着镜头';
const TABLE = '整件商品在一侧，文字在另一侧一行一条';
const PICTURES: Partial<Record<ImageRole, string>> = {
  material: '近景，看得清表面的纹理和做工',
  dimensions: '整件商品摆正，文字在旁边一行一条',
  specification: TABLE,
  compatibility: TABLE,
  steps: '一句话一格，按先后排',
  package: '照片里有的平放开，互不遮挡',
  notice: '文字为主，一行一条；商品放在一角',
};
/** For these, the main photo may not show what they are about. */
const SEARCHED: ImageRole[] = ['material', 'steps', 'package'];

/** A longer text is read in several lines. In characters. */
const LONGEST_IN_ONE = 12;
/** "上班" is a scene and no headline. */
const LONGEST_SCENE = 6;

/** The images of a kind take turns in how they look at the product. */
export function subjectOf(idea: Idea, { photos, facts }: ToldProduct, turn: number): Subject {
  const { lines, text_source, picture, photos: chosen } = idea;
  // "可以拆下来洗" is about the lining, and only the name of the fact says so.
  const isFrom = ({ field, value }: ToldFact) =>
    lines.every(line => value.includes(line.replace(`${field}：`, '')));
  const fact = lines.length > 0 ? facts.find(isFrom) : undefined;
  const about = fact && !isFeature(fact) ? fact.field : '';
  const told = { ...idea, role: isMistaken(idea) ? 'benefit' : idea.role } as const;
  const title = told.role === 'benefit' && about ? about : idea.title || ROLE_LABELS[told.role];
  const look = LOOKS[turn % LOOKS.length] ?? '';
  const usual = usualSubject(told, wordsOf(told, fact), photos, `${idea.title}；${about}`, look);
  return { ...usual, title, text_source, picture: picture ?? usual.picture, photos: chosen ?? usual.photos };
}

/** "不用电" is no place, and a single step is no sequence. */
function isMistaken({ role, lines }: Idea): boolean {
  return role === 'usage' ? lines.every(line => /^[不无免]/.test(line)) : role === 'steps' && !lines[1];
}

function wordsOf({ role, lines }: Idea, fact?: ToldFact): string[] {
  // Without "不能擦：", a part of it would say the opposite.
  if (fact && isForbidden(fact.field) && !isForbidden(fact.value)) return lines;
  const [line = ''] = lines;
  const words = lines.length === 1 && !fitsLine(line, LONGEST_IN_ONE) ? factPieces(line) : lines;
  // Before several lines, "第一次用：" looks like a part of the first one.
  const isClear = words.length > 1 && role !== 'specification';
  return fact && isClear ? words.map(word => word.replace(`${fact.field}：`, '')) : words;
}

function usualSubject(
  { role, lines }: Idea,
  words: string[],
  photos: ImagePromptMaterial[],
  about: string,
  look: string,
): Omit<Subject, 'title'> {
  const { [role]: picture } = PICTURES;
  const main = photos.slice(0, 1);
  if (lines.length === 0) return { picture: picture ?? WHOLE, words, photos: main };
  if (role === 'usage' && lines.every(({ length }) => length <= LONGEST_SCENE))
    return { picture: `画出这个使用场景：${lines.join('、')}`, words: [], photos: main };

  const named = photosNamedIn([about, ...lines].join('；'), photos);
  const parts = named.filter(photo => !main.includes(photo));
  const aim = parts.length > 0 ? `让照片 ${parts.map(numberOf).join('、')} 拍到的那一处最显眼` : OPEN;
  const usual = role === 'usage' && parts.length === 0 ? SCENE : `${look}，${aim}`;
  // Where no name tells which photo shows it, whoever draws looks for it.
  const isSearched = named.length === 0 && (!picture || SEARCHED.includes(role));
  const others = isSearched ? generalPhotos(photos).slice(1) : [];
  const shown = [...main, ...parts, ...others.filter(photo => !isLimited(photo)).slice(0, MOST_OPEN)];
  return { picture: picture ?? usual, words, photos: shown };
}

const THEMES: Record<ThemeKind, ImageRole> = {
  scene: 'usage',
  product_detail: 'detail',
  selling_point: 'benefit',
  function_value: 'benefit',
};
const DETAILS: Record<DetailType, ImageRole> = {
  D1: 'hero',
  D2: 'benefit',
  D3: 'usage',
  D4: 'detail',
  D5: 'comparison',
  D6: 'steps',
  D7: 'material',
  D8: 'package',
};
const SPECS = '各个规格并排，文字写在各自下方；大小的差别照规格上的数字';
const T1 = '上半部分是整件商品，下半部分照照片的先后并排三格小图，每格配一句文字；最下面一行是总结';
const GROUNDS: Record<string, string> = { '#f5f5f5': '浅灰，商品几乎占满画面' };

/** A planned image for somebody who has only the photos. */
export function plannedIdea(image: ImageSlot, { name, photos, materials }: ToldProduct): Idea {
  const { reference_ids, manual_theme, copy, image_type, recipe = {}, scene } = image;
  const { design, detail_type, theme_kind, template_id, background = '' } = recipe;
  const isHero = image_type === 'standard_hero' || (design && isName(design.evidence_binding));
  const planned = design?.role ?? (detail_type ? DETAILS[detail_type] : theme_kind && THEMES[theme_kind]);
  // Designers know no “营销主图”.
  const role = isHero ? 'hero' : !planned || planned === 'marketing_hero' ? 'benefit' : planned;
  const title = isHero ? HERO_TITLES[image.kind === 'main' ? 'main' : 'detail'] : ROLE_LABELS[role];
  const pictures = [
    manual_theme && themeOf(manual_theme),
    template_id === 'T1' && T1,
    detail_type === 'D5' && SPECS,
    image_type === 'standard_hero' && `${WHOLE}；背景${GROUNDS[background] ?? '纯白'}`,
    // Of other images, it is only a name.
    !planned && /\p{Script=Han}/u.test(scene) && scene,
  ];
  const chosen = reference_ids.flatMap(id => materials.find(material => material.id === id) ?? []);
  const main = recipe.planning_primary_asset_id ?? image.planning_primary_asset_id ?? photos[0]?.id;
  return {
    role,
    title,
    is_planned: true,
    picture: pictures.find(Boolean) || undefined,
    // A headline such as “使用场景” says nothing.
    lines: linesOf(copy).filter(line => line !== name && line !== title),
    // The main photo is taken for all images, and any other one was chosen for this one.
    ...(chosen.some(({ id }) => id !== main) && { photos: chosen }),
  };
}

export function themeOf(theme: string): string {
  return `按这个想法画：${theme}`;
}
