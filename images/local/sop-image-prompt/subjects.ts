import {
  DETAIL_TITLES,
  type DetailType,
  type ImageSlot,
  KIND_NAMES,
  type ThemeKind,
} from '../../../contract/image-suite.ts';
import { linesOf } from '../../../contract/image-texts.ts';
import { directionOf } from '../../design/sop-image-director/compositions.ts';
import { isName } from '../../design/sop-image-director/messages.ts';
import { pictureOf } from '../../design/sop-image-director/pictures.ts';
import { type ImagePromptMaterial, numberOf } from './materials.ts';

/** What an image shows, in the words of somebody who briefs a designer. */
export interface Subject {
  title: string;
  picture: string;
  /** Where things stand in it. */
  layout?: string;
  /** Exactly these stand on it. */
  words: string[];
}

/** Such as 平台/标准主图. */
const BEFORE_NAME = /^.*\//;
/** With these, a planned picture begins. The designer reads them after it. */
const QUOTED = /^“.*?”：/s;

const HERO = '商品完整入画，最好认的一面朝着镜头，底部一道柔和的自然阴影';
const GROUNDS: Record<string, Pick<Subject, 'title' | 'picture'>> = {
  '#ffffff': { title: '标准主图', picture: `${HERO}；占画面七成左右，背景纯白` },
  // Some suites have both. The second one isn't the first one again.
  '#f5f5f5': { title: '浅灰底主图', picture: `${HERO}；比白底那张更近，几乎占满画面，背景浅灰` },
};
const THEMES: Record<ThemeKind, Pick<Subject, 'title' | 'picture'>> = {
  scene: {
    title: '使用场景',
    picture: '商品放在文字说到的场景里，占画面一半以上，大小和周围的东西相称；背景虚化',
  },
  product_detail: { title: '商品细节', picture: '近景，文字说到的地方朝着镜头，看得清纹理和做工' },
  selling_point: {
    title: '卖点',
    picture: '商品占画面最大的一块，文字说到的地方看得清；背景素净，文字放在空白一侧',
  },
  function_value: { title: '用处', picture: '商品正在使用，不看文字也能看出它好在哪里' },
};
const DETAILS: Record<DetailType, string> = {
  D1: '整件商品完整入画，摆在中间偏下，标题放在上方的空白里',
  D2: '商品占画面一半，文字一条一行排在旁边，不压住商品',
  D3: '商品放在文字说到的场景里，大小和周围的东西相称',
  D4: '文字说到的细节占大半画面，看得清纹理和接缝；角上放一小格整件商品',
  D5: '各个规格并排，文字写在各自下方；大小的差别照规格上的数字',
  D6: '一步一格，从左到右、从上到下；每格只做一个动作，文字写在自己那一格',
  D7: '商品表面的近景，文字用细线指到它说的部位；看不见的用料只写名称，不另摆原料',
  D8: '把包装里的东西摆开，一件不多、一件不少；售后文字另起一段',
};
const T1 = '上半部分是整件商品，下半部分并排三格小图，每格配一句文字；最下面一行是总结';

/** The planning program writes these for itself and for models. A designer gets what can be drawn. */
const DRAWABLE: Readonly<Record<string, string>> = {
  diagonal_action: '动作从画面一角伸向对角，手和商品碰到的地方看得清',
  whole_and_close_up: '整件商品在一侧，放大的一处在另一侧',
  evidence_focus: '画面只突出一处，文字紧挨着它',
  structure_trace: '文字用细线指到它说的部位；不把商品拆开画',
  state_pair: '两个状态左右并排，大小、角度和光线都一样',
  grouped_parts: '大件放中间，小件挨着它摆；不加赠品',
};

/** A planned image for somebody who has only the photos. */
export function subjectOf(image: ImageSlot, materials: ImagePromptMaterial[]): Subject {
  const words = linesOf(image.copy);
  const { manual_theme } = image;
  const subject = { ...shown(image, words, materials), words };
  if (!manual_theme) return subject;
  return { ...subject, picture: `${subject.picture}；${themeOf(manual_theme)}`, layout: '' };
}

/** What the seller wants for an image counts more than its planned layout. */
export function themeOf(theme: string): string {
  return `构图按这个想法：${theme}`;
}

function shown(image: ImageSlot, words: string[], materials: ImagePromptMaterial[]): Omit<Subject, 'words'> {
  const { kind, order, image_type, recipe = {}, role_label = KIND_NAMES[kind] } = image;
  const { design, detail_type, theme_kind, template_id, background = '', cards = [] } = recipe;
  if (design) {
    const { visual_goal, role, framework } = design;
    const picture = visual_goal ?? pictureOf(kind, order, role, { role, lines: words, facts: [], keys: [] });
    return {
      title: isName(design.evidence_binding) ? '商品总览' : role_label.replace(BEFORE_NAME, ''),
      picture: ofText(picture.replace(QUOTED, '')),
      layout: ofText(DRAWABLE[framework.id] ?? directionOf(framework) ?? ''),
    };
  }
  if (detail_type) return { title: DETAIL_TITLES[detail_type], picture: DETAILS[detail_type] };
  if (theme_kind) return THEMES[theme_kind];
  if (template_id === 'T1') {
    const numbers = cards.flatMap(({ asset_id }) =>
      materials.filter(({ id }) => id === asset_id).map(numberOf),
    );
    const layout = numbers.length === cards.length ? `三格从左到右照照片 ${numbers.join('、')}` : '';
    return { title: '营销主图', picture: T1, layout };
  }
  if (image_type === 'standard_hero') return GROUNDS[background] ?? (GROUNDS['#ffffff'] as Subject);
  return { title: role_label, picture: image.scene };
}

/** A planned picture speaks of "说到的地方", and a use is named only by its text. Here, the text comes after the picture. */
function ofText(picture: string): string {
  return picture
    .replace(/(?<!文字|话)说到的/g, '文字说到的')
    .replace('商品正派上用场', '商品正用在文字说的场合');
}
