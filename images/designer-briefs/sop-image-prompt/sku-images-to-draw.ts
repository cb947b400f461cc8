/*
 * Builds the group of SKU images: one task for each wanted SKU, with what to draw, the words on it
 * and the photos to use. First it settles which SKUs no photo shows, because that changes both the
 * description and the photos of a task. The words come from the planned copy or the SKU's own
 * text, followed by contents, wishes, prices and the note.
 */
import { linesOf } from '../../../contract/images/texts.ts';
import { factSentences } from '../../../contract/products/fact-pieces.ts';
import { fitsImage } from '../../design/sop-image-director/readable-lines.ts';
import type { ImagePromptMaterial } from './exported-files.ts';
import { clearSkuText, type ToldProduct, type ToldSku } from './facts-for-designers.ts';
import { fileNameOf } from './finished-image-names.ts';
import type { ImageTask, TaskGroup } from './images-to-draw.ts';
import { isDetail, photosNamedIn, unnamedPhotos } from './main-and-named-photos.ts';
import { shownNote } from './name-price-and-note.ts';
import { wantedSkus } from './named-in-texts.ts';
import { themeOf } from './picture-descriptions.ts';
import { priceAlone, pricesOf, type ToldPrice, textsIn } from './price-of-each-sku.ts';
import type { Brief } from './sort-typed-wishes.ts';

const COMMON =
  '每张只画这一个SKU。里面有的东西，照片拍到的按件数画，太多时画一部分；没拍到的不画。和别的SKU不同的地方最显眼。各张的光线和文字位置一致';
const COMMON_ALONE = '整件入画；里面有的东西，照片拍到的都画，没拍到的不画';
const NOT_SHOWN = '没有照片拍到这一款，不画商品，只写字';

const SEVERAL = /[、，,+＋]/;

/** Buyers compare these images with each other, so all of them are described together. */
export function skuGroup(product: ToldProduct, brief: Brief, prices: ToldPrice[]): TaskGroup {
  const { sku_count, sku_width, sku_height, sku_targets, show_name } = brief;
  // Without a usable choice of targets, all SKUs are drawn. With 3 SKUs and a count of 2, 6 images
  // are announced but 3 tasks are listed; the second image of each is covered by the rest.
  const skus = wantedSkus(product.skus, sku_targets) ?? product.skus;
  const note = shownNote(brief);
  const wished = factSentences(brief.special).flatMap(wish => textsIn(wish, product.skus));
  // Nobody has to choose it, and every photo shows it.
  const isAlone = product.skus.length === 1;
  // Judged over all SKUs of the product, not only the wanted ones, so a narrower choice doesn't
  // change the result.
  const missing = unshownSkus(product);
  return {
    kind: 'sku',
    wanted: `${skus.length * sku_count} 张SKU图（${sku_width} × ${sku_height}）`,
    common: isAlone ? COMMON_ALONE : COMMON,
    tasks: skus.map((sku, index): ImageTask => {
      const planned = product.images.find(({ kind, sku_ids }) => kind === 'sku' && sku_ids.includes(sku.id));
      const texts = planned ? linesOf(planned.copy).map(clearSkuText) : [];
      const isMissing = missing.includes(sku);
      const told = [
        isMissing ? NOT_SHOWN : sku.contents && `这一款有${sku.contents}`,
        planned?.manual_theme && themeOf(planned.manual_theme),
      ];
      const extras = [
        ...(isSet(sku) ? [sku.contents] : []),
        ...wished.flatMap(({ text, skus }) => (skus.includes(sku) ? text : [])),
        ...pricesOf(sku, prices).map(priceAlone),
        ...note,
      ];
      // Planned copy replaces the SKU's text. A lone SKU's text is dropped if nothing else would
      // stand beside it.
      const named = (texts.length > 0 ? texts : [sku.text]).filter(
        text => text !== '' && !(isAlone && extras.length === 0 && text === sku.text),
      );
      return {
        place: sku.name || sku.code,
        file: fileNameOf('sku', sku.code || String(index + 1).padStart(2, '0'), brief),
        title: '',
        picture: told.filter(Boolean).join('；'),
        words: [...(show_name === '是' ? [product.name] : []), ...named, ...extras],
        photos: isMissing ? [] : photosFor(sku, product.photos),
      };
    }),
    ...(sku_count > 1 && {
      rest: `每个SKU做 ${sku_count} 张：第一张照上面画，其余换角度或拍近景，文字相同；文件名后面加 _2、_3`,
    }),
  };
}

/** A SKU without a photo looks like the others, unless most of them have one of their own. */
export function unshownSkus({ skus, photos }: ToldProduct): ToldSku[] {
  const unshown = skus.filter(sku => ownPhotos(sku, photos).length === 0);
  // Exactly half isn't seldom: 2 of 5 without a photo are reported (4 < 5), 2 of 4 aren't (4 < 4).
  const isSeldom = unshown.length * 2 < skus.length;
  return isSeldom ? unshown.filter(sku => partsOf(sku, photos).length === 0) : [];
}

function photosFor(sku: ToldSku, photos: ImagePromptMaterial[]): ImagePromptMaterial[] {
  // If this is empty, the check for details below holds as well, so the first photo is still
  // included.
  const own = ownPhotos(sku, photos);
  // A detail doesn't show the whole product.
  const whole = own.every(isDetail) ? photos.slice(0, 1) : [];
  // Which of these shows it, only somebody who looks at them knows.
  const unnamed = own.length === 0 ? unnamedPhotos(photos) : [];
  // The same photo can come from several of these lists; the set keeps its first place.
  return [...new Set([...whole, ...unnamed, ...own, ...partsOf(sku, photos)])];
}

function ownPhotos({ id }: ToldSku, photos: ImagePromptMaterial[]): ImagePromptMaterial[] {
  return photos.filter(({ sku_ids }) => sku_ids.includes(id));
}

/** What a set has beside the product itself can have photos, too. */
function partsOf({ name, contents }: ToldSku, photos: ImagePromptMaterial[]): ImagePromptMaterial[] {
  const text = `${name}；${contents}`;
  return SEVERAL.test(text) ? photosNamedIn(text, photos) : [];
}

/** Buyers choose between sets by what is in them. */
function isSet({ contents, text }: ToldSku): boolean {
  // Contents that the SKU's text already includes would otherwise be printed twice.
  return SEVERAL.test(contents) && fitsImage(contents) && !text.includes(contents);
}
