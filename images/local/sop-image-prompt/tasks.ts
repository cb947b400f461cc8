import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import {
  DETAIL_TITLES,
  type DetailType,
  type ImageKind,
  type ImageSlot,
  KIND_NAMES,
  type ThemeKind,
} from '../../../contract/image-suite.ts';
import { linesOf } from '../../../contract/image-texts.ts';
import { directionOf } from '../../design/sop-image-director/compositions.ts';
import type { ImagePromptMaterial } from './materials.ts';
import { type Subject, subjectsOf } from './subjects.ts';
import type { ToldProduct, ToldSku } from './told-product.ts';

/** One image, as whoever draws it has to know it. */
export interface ImageTask {
  /** Which one it is, such as “第 3 张”. */
  place: string;
  /** The name that its file gets. */
  file: string;
  title: string;
  /** What it shows, in whole sentences. */
  picture: string;
  /** Exactly these stand on it. */
  words: string[];
  /** What it is drawn from. */
  photos: ImagePromptMaterial[];
}

/** The images of one kind. */
export interface TaskGroup {
  kind: ImageKind;
  tasks: ImageTask[];
  /** What is said of further ones together. */
  rest?: string;
}

/** Such as 平台/标准主图. */
const BEFORE_NAME = /^.*\//;
const HERO = '商品完整入画，最好认的一面朝着镜头，占画面七成左右；底部一道柔和的自然阴影';
const THEMES: Record<ThemeKind, Omit<Subject, 'words'>> = {
  scene: {
    title: '使用场景',
    picture: '商品放在文字说到的场景里，占画面一半以上，大小和周围的东西相称；背景虚化',
  },
  product_detail: {
    title: '商品细节',
    picture: '近景，文字说到的地方朝着镜头，看得清纹理和做工',
  },
  selling_point: {
    title: '卖点',
    picture: '商品占画面最大的一块，文字说到的地方看得清；背景素净，文字放在空白一侧',
  },
  function_value: {
    title: '用处',
    picture: '商品正在使用，不看文字也能看出它好在哪里',
  },
};
const DETAILS: Record<DetailType, string> = {
  D1: '整件商品完整入画，摆在中间偏下，标题放在上方的空白里',
  D2: '商品占画面一半，文字一条一行排在旁边，不压住商品',
  D3: '商品放在文字说到的场景里，大小和周围的东西相称',
  D4: '文字说到的细节占大半画面，看得清纹理和接缝；角上放一小格整件商品',
  D5: '各个规格按真实大小并排，文字写在各自下方',
  D6: '一步一格，从左到右、从上到下；每格只做一个动作，文字写在自己那一格',
  D7: '商品表面的近景，文字用细线指到说的部位；看不见的用料只写名称，不另摆原料',
  D8: '把包装里的东西摆开，一件不多、一件不少；售后文字另起一段',
};
const T1 = '上半部分是整件商品，下半部分并排三格小图，每格配一句文字；最下面一行是总结';
const OWN_SKU = '只画这个规格，款式、颜色和件数照它自己的照片；完整入画，背景素净，角度和大小与其他SKU图一致';

/** What has to be drawn, each image by itself: first as it is planned, and then from what else is known of the product. */
export function tasksFor(product: ToldProduct, settings: ImagePromptSettings): TaskGroup[] {
  const { main_count, sku_count, include_detail, sets } = settings;
  return [
    main_count > 0 && withExtras(listed('main', main_count, product, settings), settings, product),
    sku_count > 0 && skuGroup(product, settings),
    include_detail && {
      ...listed('detail', screensOf(product, settings), product, settings),
      ...(sets > 1 && { rest: `一共做 ${sets} 套：内容和文字相同，换场景、角度和配色` }),
    },
  ].filter(group => group !== false);
}

/** A long image has as many screens as are planned. Otherwise, its height says it. */
function screensOf({ images }: ToldProduct, { detail_height, detail_width }: ImagePromptSettings): number {
  const planned = images.filter(({ kind }) => kind === 'detail').length;
  return planned || Math.max(1, Math.round(detail_height / (detail_width * (4 / 3))));
}

function listed(
  kind: 'main' | 'detail',
  count: number,
  product: ToldProduct,
  settings: ImagePromptSettings,
): TaskGroup {
  const planned = product.images
    .filter(image => image.kind === kind)
    .toSorted((one, other) => one.order - other.order)
    .slice(0, count)
    .map(image => ({ ...subjectOf(image), photos: photosOf(image, product) }));
  const told = new Set(planned.flatMap(({ words }) => words));
  const further = subjectsOf(kind, product, settings)
    .filter(({ words }) => words.length === 0 || !words.some(word => told.has(word)))
    // What was planned begins with the product alone.
    .slice(planned.length > 0 ? 1 : 0, planned.length > 0 ? count - planned.length + 1 : count)
    .map(subject => ({ ...subject, photos: product.materials.filter(({ shows_product }) => shows_product) }));
  const all = [...planned, ...further];
  const unit = kind === 'detail' ? '屏' : '张';
  return {
    kind,
    tasks: all.map((subject, index) => ({
      ...subject,
      place: `第 ${index + 1} ${unit}`,
      file: `${KIND_NAMES[kind]}_${String(index + 1).padStart(2, '0')}`,
    })),
    ...(all.length < count && {
      rest: `第 ${all.length + 1} 至 ${count} ${unit}：从前面的内容里选，换角度、远近或场景，不重复前面的画面，不加文字`,
    }),
  };
}

/** What the seller wants on the images beside the planned texts. */
function withExtras(
  group: TaskGroup,
  { show_name, quantity_mode, quantity_text }: ImagePromptSettings,
  { name }: ToldProduct,
): TaskGroup {
  const tasks = group.tasks.map((task, index) => {
    const words = [
      ...(index === 0 && show_name === '是' && !task.words.includes(name) ? [name] : []),
      ...task.words,
      ...(quantity_mode === '指定文字' && quantity_text ? [quantity_text] : []),
    ];
    return { ...task, words };
  });
  return { ...group, tasks };
}

function skuGroup(product: ToldProduct, settings: ImagePromptSettings): TaskGroup {
  const { sku_count } = settings;
  const wanted = wantedSkus(product.skus, settings.sku_targets);
  return {
    kind: 'sku',
    tasks: wanted.map((sku, index): ImageTask => {
      const planned = product.images.find(({ kind, sku_ids }) => kind === 'sku' && sku_ids.includes(sku.id));
      const own = product.materials.filter(photo => photo.shows_product && photo.sku_ids.includes(sku.id));
      const { picture, words } = planned ? subjectOf(planned) : { picture: OWN_SKU, words: [sku.text] };
      return {
        place: sku.name || sku.code,
        file: `SKU图_${sku.code || String(index + 1).padStart(2, '0')}`,
        title: sku.contents && `含${sku.contents}`,
        picture,
        words: words.length > 0 ? words : [sku.text],
        photos: own.length > 0 ? own : planned ? photosOf(planned, product) : mainPhotos(product),
      };
    }),
    ...(sku_count > 1 && { rest: `每个SKU做 ${sku_count} 张：第一张照上面画，其余换角度或拍近景，文字相同` }),
  };
}

/** The seller names them by their codes or by their specs. Any other words are for a person. */
function wantedSkus(skus: ToldSku[], targets = ''): ToldSku[] {
  const named = skus.filter(({ code, name }) => [code, name].some(word => word && targets.includes(word)));
  return named.length > 0 ? named : skus;
}

function photosOf({ reference_ids }: ImageSlot, product: ToldProduct): ImagePromptMaterial[] {
  const named = product.materials.filter(({ id }) => reference_ids.includes(id));
  return named.length > 0 ? named : mainPhotos(product);
}

function mainPhotos({ materials }: ToldProduct): ImagePromptMaterial[] {
  const photos = materials.filter(({ shows_product }) => shows_product);
  const general = photos.filter(({ sku_ids }) => sku_ids.length === 0);
  return (general.length > 0 ? general : photos).slice(0, 1);
}

/** A planned image in the words of somebody who has only the photos. */
function subjectOf(image: ImageSlot): Subject {
  const { kind, image_type, recipe, role_label = KIND_NAMES[kind], copy, manual_theme } = image;
  const words = linesOf(copy);
  const { design, detail_type, theme_kind, template_id } = recipe ?? {};
  const wish = manual_theme ? `。构图按这个想法：${manual_theme}` : '';
  if (design) {
    const goal = design.visual_goal?.replace(/^“.*?”：/, '');
    const picture = [goal, directionOf(design.framework)].filter(Boolean).join('。');
    return { title: role_label.replace(BEFORE_NAME, ''), picture: picture + wish, words };
  }
  if (detail_type) return { title: DETAIL_TITLES[detail_type], picture: DETAILS[detail_type] + wish, words };
  if (theme_kind) return { ...THEMES[theme_kind], words };
  if (template_id === 'T1') return { title: '营销主图', picture: T1, words };
  if (image_type === 'standard_hero') {
    const ground = recipe?.background === '#f5f5f5' ? '浅灰' : '纯白';
    return { title: '标准主图', picture: `${HERO}；背景${ground}`, words };
  }
  if (kind === 'sku') return { title: role_label, picture: OWN_SKU, words };
  return { title: role_label, picture: image.scene + wish, words };
}
