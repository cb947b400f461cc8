import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import { linesOf } from '../../../contract/image-texts.ts';
import { fileNameFrom } from '../../../platform/files.ts';
import { fitsImage } from '../../design/sop-image-director/readable-lines.ts';
import { shownNote } from './extras.ts';
import { wantedSkus } from './named-skus.ts';
import { isDetail, ownPhotos } from './photos.ts';
import { priceAlone, pricesOf, type ToldPrice } from './prices.ts';
import { themeOf } from './subjects.ts';
import type { ImageTask, TaskGroup } from './tasks.ts';
import type { ToldProduct, ToldSku } from './told-product.ts';

const COMMON_OF_SKUS =
  '每张只画一个SKU，款式和颜色照它的照片，整件入画，背景素净；各张的角度、大小和光线一致；没写件数的照照片；写了但照片没拍到的东西不画，由文字说明';
const NO_OWN_PHOTOS = '这些SKU没有单独的照片：外形照写明的照片，颜色和规格照文字';
const NO_OWN_PHOTO = '没有单独的照片：外形照这张，颜色和规格照文字';

/** Nobody draws or counts so many screws. */
const MANY = /(?:[3-9]\d|\d{3,})\s*[个件颗粒片枚只支根条张抽]/;
const SEVERAL = /[、，,+＋]/;

/** Buyers compare these images with each other, so all of them are described together. */
export function skuGroup(
  product: ToldProduct,
  settings: ImagePromptSettings,
  prices: ToldPrice[],
): TaskGroup {
  const { sku_count, sku_targets, show_name } = settings;
  const skus = wantedSkus(product.skus, sku_targets) ?? product.skus;
  const photos = new Map(skus.map(sku => [sku, ownPhotos(sku, product.photos)]));
  const hasPhotos = [...photos.values()].some(({ length }) => length > 0);
  const note = shownNote(settings);
  // With a single SKU, every photo shows it.
  const isAlone = product.skus.length === 1;
  const isKnown = hasPhotos || isAlone || product.photos.length === 0;
  return {
    kind: 'sku',
    common: isKnown ? COMMON_OF_SKUS : `${COMMON_OF_SKUS}；${NO_OWN_PHOTOS}`,
    tasks: skus.map((sku, index): ImageTask => {
      const own = photos.get(sku) ?? [];
      const planned = product.images.find(({ kind, sku_ids }) => kind === 'sku' && sku_ids.includes(sku.id));
      const texts = planned ? linesOf(planned.copy) : [];
      const told = [
        sku.contents && contentsPicture(sku),
        hasPhotos && own.length === 0 && NO_OWN_PHOTO,
        planned?.manual_theme && themeOf(planned.manual_theme),
      ];
      return {
        place: sku.name || sku.code,
        file: fileNameFrom(`SKU图_${sku.code || String(index + 1).padStart(2, '0')}`),
        title: '',
        picture: told.filter(Boolean).join('；'),
        words: [
          ...(show_name === '是' ? [product.name] : []),
          ...(texts.length > 0 ? texts : [sku.text].filter(text => text !== '')),
          ...(isSet(sku) ? [sku.contents] : []),
          ...pricesOf(sku, prices).map(price => priceAlone(price, sku)),
          ...note,
        ],
        // A detail doesn't show the whole product.
        photos: own.every(isDetail) ? [...new Set([...product.photos.slice(0, 1), ...own])] : own,
      };
    }),
    ...(sku_count > 1 && {
      rest: `每个SKU做 ${sku_count} 张：第一张照上面画，其余换角度或拍近景，文字相同；文件名后面加 _2、_3`,
    }),
  };
}

function contentsPicture(sku: ToldSku): string {
  if (MANY.test(sku.contents)) return `里面有${sku.contents}，不用画全，样子照照片`;
  return `画出${sku.contents}${isOnePiece(sku) ? '' : '，一件不多、一件不少'}`;
}

/** "鱼竿1支". */
function isOnePiece({ contents }: ToldSku): boolean {
  return /^\D*1\D*$/.test(contents) && !SEVERAL.test(contents);
}

/** Buyers choose between sets by what is in them. */
function isSet({ contents, text }: ToldSku): boolean {
  return SEVERAL.test(contents) && fitsImage(contents) && !text.includes(contents);
}
