import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import type { ImageKind, ImageSlot } from '../../../contract/image-suite.ts';
import { linesOf } from '../../../contract/image-texts.ts';
import { fileNameFrom } from '../../../platform/files.ts';
import { fitsImage } from '../../design/sop-image-director/readable-lines.ts';
import type { ImagePromptMaterial } from './materials.ts';
import { wantedSkus } from './named-skus.ts';
import { ownPhotos } from './photos.ts';
import { priceAlone, pricesIn, pricesOf, type ToldPrice } from './prices.ts';
import { subjectOf, themeOf } from './subjects.ts';
import type { ToldProduct, ToldSku } from './told-product.ts';
import { type PhotographedSubject, unplannedSubjects } from './unplanned.ts';

/** One image, as whoever draws it has to know it. */
export interface ImageTask extends PhotographedSubject {
  /** Which one it is, such as “第 3 张”. */
  place: string;
  /** The name that its file gets. The parts of a long image have none. */
  file?: string;
}

/** The images of one kind. */
export interface TaskGroup {
  kind: ImageKind;
  /** What holds for each of them. */
  common?: string;
  tasks: ImageTask[];
  /** What is said of further ones together. */
  rest?: string;
}

const COMMON_OF_SKUS =
  '每张只画一个SKU，款式和颜色照它的照片，整件入画，背景素净；各张的角度、大小和光线一致；没写件数的照照片，照片没拍到的东西不画';
const NO_OWN_PHOTOS = '这些SKU没有单独的照片：外形照写明的照片，颜色和规格照文字';
const NO_OWN_PHOTO = '没有单独的照片：外形照这张，颜色和规格照文字';
const MORE = '从前面选一张的内容，换角度、远近或场景再画，不加文字；照片同那一张，文件名接着编号';

/** What has to be drawn, each image by itself: first as it is planned, and then from what else is known of the product. */
export function tasksFor(product: ToldProduct, settings: ImagePromptSettings): TaskGroup[] {
  const { main_count, sku_count, include_detail } = settings;
  const prices = shownPrices(product, settings);
  // The others stand on the images of their SKUs.
  const general = sku_count > 0 ? prices.filter(({ skus }) => skus.length === 0) : prices;
  return [
    main_count > 0 && mainGroup(product, settings, general),
    sku_count > 0 && skuGroup(product, settings, prices),
    include_detail && detailGroup(product, settings, general),
  ].filter(group => group !== false);
}

export function shownPrices(
  { skus }: ToldProduct,
  { show_price, price_details = '' }: ImagePromptSettings,
): ToldPrice[] {
  return show_price === '是' ? pricesIn(price_details, skus) : [];
}

/** What stands on every image with words. Nobody could read a long text there. */
export function shownNote({ quantity_mode, quantity_text = '' }: ImagePromptSettings): string[] {
  return quantity_mode === '指定文字' && fitsImage(quantity_text) ? [quantity_text] : [];
}

function mainGroup(product: ToldProduct, settings: ImagePromptSettings, prices: ToldPrice[]): TaskGroup {
  const { main_count: count } = settings;
  const planned = plannedSubjects('main', product);
  const subjects = [...planned, ...newSubjects('main', count, planned, product, settings)].slice(0, count);
  return {
    kind: 'main',
    tasks: withExtras('main', subjects, product, settings, prices).map((subject, index) => ({
      ...subject,
      place: `第 ${index + 1} 张`,
      file: `主图_${String(index + 1).padStart(2, '0')}`,
    })),
    ...(subjects.length < count && { rest: `${numbered(subjects.length + 1, count, '张')}：${MORE}` }),
  };
}

/** A long image is read from top to bottom: what the product is comes first, and what to heed comes last. */
function detailGroup(product: ToldProduct, settings: ImagePromptSettings, prices: ToldPrice[]): TaskGroup {
  const { sets } = settings;
  const wanted = plannedSubjects('detail', product);
  const count = screensOf(wanted.length, settings);
  const planned = wanted.slice(0, count);
  const further = newSubjects('detail', count, planned, product, settings).slice(0, count - planned.length);
  const all = [...planned, ...further];
  const isLast = ({ title }: PhotographedSubject) => LAST_TITLES.includes(title);
  const subjects = further.length > 0 ? [...all.filter(one => !isLast(one)), ...all.filter(isLast)] : all;
  return {
    kind: 'detail',
    common: longImage(subjects.length, settings),
    tasks: withExtras('detail', subjects, product, settings, prices).map((subject, index) => ({
      ...subject,
      place: `第 ${index + 1} 屏`,
    })),
    ...(sets > 1 && { rest: `一共做 ${sets} 套：内容和文字相同，换场景、角度和配色；每套一个文件夹` }),
  };
}

/** How its parts become one image, and its files. */
function longImage(screens: number, settings: ImagePromptSettings): string {
  const { detail_width, detail_height, slice_height, file_naming, format } = settings;
  const isCut = slice_height > 0 && slice_height < detail_height;
  const each = detail_height / screens;
  const isEven = Number.isInteger(isCut ? each / slice_height : each);
  const height = isEven ? `每屏高 ${each}` : `各屏高度按内容定，总高 ${detail_height}`;
  const cut = `按${detail_width}*${slice_height}顺序切片，末片保留剩余高度，不拉伸`;
  const name = `文件名：详情图${isCut ? '_01' : ''}.${format.toLowerCase()}${isCut ? ' 起，从上往下编号' : ''}`;
  return [
    ...(screens > 1 ? [`从上往下接成一张长图，${height}`] : []),
    isCut ? cut : '不切片',
    ...(file_naming ? [] : [name]),
  ].join('；');
}

const LAST_TITLES = ['包装清单', '包装售后', '注意事项'];

/** As many as are planned, as long as the height suits them. A part is about as wide as it is high, or somewhat higher. */
function screensOf(planned: number, { detail_height, detail_width }: ImagePromptSettings): number {
  const usual = Math.max(1, Math.round(detail_height / (detail_width * (4 / 3))));
  const most = Math.max(1, Math.floor(detail_height / (detail_width * 0.8)));
  return Math.max(usual, Math.min(planned, most));
}

function plannedSubjects(kind: 'main' | 'detail', product: ToldProduct): PhotographedSubject[] {
  return product.images
    .filter(image => image.kind === kind)
    .toSorted((one, other) => one.order - other.order)
    .map(image => ({ ...subjectOf(image, product.materials), photos: plannedPhotos(image, product) }));
}

function plannedPhotos(
  { reference_ids }: ImageSlot,
  { materials, photos }: ToldProduct,
): ImagePromptMaterial[] {
  const named = materials.filter(({ id }) => reference_ids.includes(id));
  return named.length > 0 ? named : photos.slice(0, 1);
}

/** What the planned images don't say already. They begin with the product alone, so another first image isn't needed. */
function newSubjects(
  kind: 'main' | 'detail',
  count: number,
  planned: PhotographedSubject[],
  product: ToldProduct,
  settings: ImagePromptSettings,
): PhotographedSubject[] {
  if (planned.length >= count) return [];
  const told = planned.flatMap(({ words }) => words);
  const isTold = (word: string) => told.some(other => other.includes(word) || word.includes(other));
  const titles = new Set(planned.map(({ title }) => title));
  return unplannedSubjects(kind, count, product, settings)
    .slice(planned.length > 0 ? 1 : 0)
    .filter(({ title, words }) => {
      const isNew = words.length > 0 ? !words.every(isTold) : !titles.has(title);
      titles.add(title);
      return isNew;
    });
}

/** What the seller wants on the images beside the planned texts. A first main image without a word stays so when others have some. */
function withExtras(
  kind: 'main' | 'detail',
  subjects: PhotographedSubject[],
  { name }: ToldProduct,
  settings: ImagePromptSettings,
  prices: ToldPrice[],
): PhotographedSubject[] {
  const own = subjects.map(subject => {
    const words = subject.words.filter(word => word !== name);
    // A headline alone says nothing.
    return { ...subject, words: words.join() === subject.title ? [] : words };
  });
  const introducing = (kind === 'main' && own.find(({ words }) => words.length > 0)) || own[0];
  const hasWords = own.some(({ words }) => words.length > 0);
  return own.map(subject => {
    const words = [
      ...(subject === introducing && settings.show_name === '是' ? [name] : []),
      ...subject.words,
      ...(subject === introducing ? prices.map(({ text }) => text) : []),
    ];
    return { ...subject, words: words.length > 0 || !hasWords ? [...words, ...shownNote(settings)] : words };
  });
}

function skuGroup(product: ToldProduct, settings: ImagePromptSettings, prices: ToldPrice[]): TaskGroup {
  const { sku_count, sku_targets, show_name } = settings;
  const skus = wantedSkus(product.skus, sku_targets) ?? product.skus;
  const photos = new Map(skus.map(sku => [sku, ownPhotos(sku, product.photos)]));
  const hasPhotos = [...photos.values()].some(({ length }) => length > 0);
  // With a single SKU, every photo shows it.
  const isAlone = product.skus.length === 1;
  return {
    kind: 'sku',
    common: hasPhotos || isAlone ? COMMON_OF_SKUS : `${COMMON_OF_SKUS}；${NO_OWN_PHOTOS}`,
    tasks: skus.map((sku, index): ImageTask => {
      const own = photos.get(sku) ?? [];
      const planned = product.images.find(({ kind, sku_ids }) => kind === 'sku' && sku_ids.includes(sku.id));
      const texts = planned ? linesOf(planned.copy) : [];
      const told = [
        sku.contents && `画出${sku.contents}，一件不多、一件不少`,
        hasPhotos && own.length === 0 && NO_OWN_PHOTO,
      ];
      return {
        place: sku.name || sku.code,
        file: fileNameFrom(`SKU图_${sku.code || String(index + 1).padStart(2, '0')}`),
        title: '',
        picture: told.filter(Boolean).join('；'),
        ...(planned?.manual_theme && { layout: themeOf(planned.manual_theme) }),
        words: [
          ...(show_name === '是' ? [product.name] : []),
          ...(texts.length > 0 ? texts : [sku.text].filter(text => text !== '')),
          ...(isSet(sku) ? [sku.contents] : []),
          ...pricesOf(sku, prices).map(price => priceAlone(price, sku)),
          ...shownNote(settings),
        ],
        photos: own.length > 0 ? own : product.photos.slice(0, 1),
      };
    }),
    ...(sku_count > 1 && {
      rest: `每个SKU做 ${sku_count} 张：第一张照上面画，其余换角度或拍近景，文字相同；文件名后面加 _2、_3`,
    }),
  };
}

/** Buyers choose between sets by what is in them. */
function isSet({ contents, text }: ToldSku): boolean {
  return /[、，,+＋]/.test(contents) && fitsImage(contents) && !text.includes(contents);
}

/** “第 7 至 10 张”, and “第 10 张” alone. */
export function numbered(first: number, last: number, unit: string): string {
  return first === last ? `第 ${first} ${unit}` : `第 ${first} 至 ${last} ${unit}`;
}

export function unitOf(kind: ImageKind): string {
  return kind === 'detail' ? '屏' : '张';
}
