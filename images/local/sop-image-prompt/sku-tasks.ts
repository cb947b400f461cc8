/*
 * Builds the one task group that covers the SKU images, with one task per wanted SKU. Photos are
 * matched to the SKUs first, because the common rules depend on whether any SKU lacks its own.
 * Each task then gathers its texts, contents, prices and the shared note, and picks its photos.
 * Further images per SKU are only described together in the closing remark.
 */
import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import { linesOf } from '../../../contract/image-texts.ts';
import { fitsImage } from '../../design/sop-image-director/readable-lines.ts';
import { shownNote } from './extras.ts';
import { fileNameOf } from './file-names.ts';
import type { ImagePromptMaterial } from './materials.ts';
import { wantedSkus } from './named-skus.ts';
import { generalPhotos, isDetail, ownPhotos } from './photos.ts';
import { priceAlone, pricesOf, type ToldPrice } from './prices.ts';
import { themeOf } from './subjects.ts';
import type { ImageTask, TaskGroup } from './tasks.ts';
import type { ToldProduct, ToldSku } from './told-product.ts';

const COMMON =
  '每张只画一个SKU，照片里拍了几款的只画这一款。这一款有的东西，照片拍到的按件数画，件数多时画一部分；没拍到的不画，只写字。和别的SKU不同的地方最显眼，画不出差别的把文字写大。各张的角度、光线和比例一致';
const COMMON_ALONE = '整件入画；里面有的东西，照片拍到的都画，没拍到的不画';
const NO_OWN_PHOTO = '没有单独照片的SKU照写明的照片画，文字写了别的颜色才换颜色';

/**
 * Has no g flag on purpose to keep: with one, test() would remember its position from one SKU to
 * the next.
 */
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
  const note = shownNote(settings);
  // Nobody has to choose it, and every photo shows it.
  const isAlone = product.skus.length === 1;
  // The extra rule about missing photos is added only if there are several SKUs, photos exist and
  // at least one wanted SKU has none of its own.
  const isClear =
    isAlone || product.photos.length === 0 || [...photos.values()].every(({ length }) => length > 0);
  return {
    kind: 'sku',
    common: isAlone ? COMMON_ALONE : isClear ? COMMON : `${COMMON}。${NO_OWN_PHOTO}`,
    tasks: skus.map((sku, index): ImageTask => {
      const own = photos.get(sku) ?? [];
      const planned = product.images.find(({ kind, sku_ids }) => kind === 'sku' && sku_ids.includes(sku.id));
      const texts = planned ? linesOf(planned.copy) : [];
      const told = [
        sku.contents && `这一款有${sku.contents}`,
        planned?.manual_theme && themeOf(planned.manual_theme),
      ];
      // A SKU without a code is numbered by its position among the wanted ones, so the third gets
      // “03”. Planned texts replace the SKU's own text, which is dropped when the product has a
      // single SKU.
      return {
        place: sku.name || sku.code,
        file: fileNameOf('sku', sku.code || String(index + 1).padStart(2, '0'), settings),
        title: '',
        picture: told.filter(Boolean).join('；'),
        words: [
          ...(show_name === '是' ? [product.name] : []),
          ...(texts.length > 0 ? texts : [sku.text]).filter(
            text => text !== '' && !(isAlone && text === sku.text),
          ),
          ...(isSet(sku) ? [sku.contents] : []),
          ...pricesOf(sku, prices).map(price => priceAlone(price, sku)),
          ...note,
        ],
        photos: photosFor(sku, own, product),
      };
    }),
    ...(sku_count > 1 && {
      rest: `每个SKU做 ${sku_count} 张：第一张照上面画，其余换角度或拍近景，文字相同；文件名后面加 _2、_3`,
    }),
  };
}

function photosFor(sku: ToldSku, own: ImagePromptMaterial[], { photos }: ToldProduct): ImagePromptMaterial[] {
  // One own photo that isn't a detail is enough; otherwise the product's first photo is put in
  // front.
  if (own.length > 0 && !own.every(isDetail)) return own;
  // A detail doesn't show the whole product, and one photo seldom shows all of a set.
  const others = own.length === 0 && SEVERAL.test(sku.contents) ? generalPhotos(photos) : own;
  // The Set keeps the first photo from being listed twice when it is also among the others.
  return [...new Set([...photos.slice(0, 1), ...others])];
}

/** Buyers choose between sets by what is in them. */
function isSet({ contents, text }: ToldSku): boolean {
  // Contents already within the SKU's text would otherwise be written twice.
  return SEVERAL.test(contents) && fitsImage(contents) && !text.includes(contents);
}
