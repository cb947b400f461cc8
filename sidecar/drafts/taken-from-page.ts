import { randomUUID } from 'node:crypto';
import { marketplacePicture } from '../../contract/images/marketplace-pictures.ts';
import { MOST_IMAGES } from '../../contract/limits.ts';
import type { AssetCategory, DraftForm, DraftSku } from '../../contract/listings/drafts.ts';
import { withoutEmoji } from '../../contract/listings/emoji-and-length.ts';
import { priceOf } from '../../contract/products/marketplace-price.ts';
import type { Goods, GoodsImage, GoodsSku } from '../../contract/products/marketplace-product.ts';
import { trimmed } from '../../contract/readiness/draft-parts.ts';
import { repeatedSkus } from '../../contract/readiness/skus.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import { skuWarnings } from './warnings-about-read-page.ts';

/** What a listing takes over from the page of a product. */
export interface GoodsContent {
  form: Pick<DraftForm, 'title' | 'description' | 'spec1' | 'spec2' | 'attributes'> & { skus: DraftSku[] };
  pictures: GoodsPicture[];
  /** What won't come along, and what the seller has to look at. */
  warnings: string[];
}

export interface GoodsPicture {
  category: AssetCategory;
  /** On the marketplace's own hosts. */
  url: string;
  /** What the seller calls it. */
  name: string;
  /** The ids of the SKUs that show it. */
  skus: string[];
}

export type SpecNames = { spec1: string; others: string[] };

export function goodsContent(goods: Goods): GoodsContent {
  const { goodsName, shareDesc = '', goodsProperty = [], skus: read = [] } = goods;
  const names = specNames(read);
  const skus = withPlainTexts(read.map(sku => draftSku(sku, names)));
  const { pictures, warnings } = picturesOf(goods, skus);
  return {
    form: {
      title: withoutEmoji(goodsName),
      description: trimmed(shareDesc),
      spec1: names.spec1,
      spec2: names.others[0] ?? '',
      attributes: goodsProperty
        .map(({ key, values }) => ({ name: trimmed(key), value: values.map(trimmed).join('、') }))
        .filter(({ name, value }) => name && value),
      // The SKU table always has at least one row.
      skus: skus.length > 0 ? skus : [emptySku(randomUUID())],
    },
    pictures,
    warnings: [...skuWarnings(skus, names), ...warnings],
  };
}

/** A listing has two specs. The second one takes in all others, so that no SKU loses what tells it apart. */
function specNames(skus: GoodsSku[]): SpecNames {
  const names = new Set(skus.flatMap(({ specs = [] }) => specs.map(({ spec_key }) => trimmed(spec_key))));
  const [spec1 = '', ...others] = names;
  return { spec1, others };
}

/** No store takes emojis. When they are all that tells two SKUs apart, the seller has to find words for them. */
function withPlainTexts(skus: DraftSku[]): DraftSku[] {
  const plain = skus.map(sku => ({
    ...sku,
    value1: withoutEmoji(sku.value1),
    value2: withoutEmoji(sku.value2),
  }));
  return repeatedSkus(plain).length > repeatedSkus(skus).length ? skus : plain;
}

function draftSku(sku: GoodsSku, { spec1, others }: SpecNames): DraftSku {
  const { specs = [], isOnsale } = sku;
  // SKUs may have their specs in different orders.
  const valueFor = (...names: string[]) =>
    names
      .flatMap(name => specs.filter(({ spec_key }) => trimmed(spec_key) === name))
      .map(({ spec_value }) => trimmed(spec_value))
      .join(' ');
  return {
    ...emptySku(randomUUID()),
    value1: valueFor(spec1),
    value2: valueFor(...others),
    price: priceOf(sku),
    // Buyers can't have it, until the seller says how many there are.
    ...(isOffSale(isOnsale) && { stock: 0 }),
  };
}

/** Pages write it in different ways, or not at all. */
function isOffSale(isOnsale: unknown): boolean {
  return ['0', 'false'].includes(String(isOnsale));
}

function picturesOf(
  { topGallery = [], detailGallery = [], skus: read = [] }: Goods,
  skus: DraftSku[],
): Pick<GoodsContent, 'pictures' | 'warnings'> {
  const elsewhere = new Set<string>();
  const secured = (address: string | undefined): string => {
    const url = address ? marketplacePicture(address) : '';
    if (address && !url) elsewhere.add(address);
    return url ?? '';
  };
  const gallery = (category: AssetCategory, label: string, addresses: Iterable<string>) =>
    [...new Set([...addresses].map(secured))]
      .filter(Boolean)
      .map((url, index): GoodsPicture => ({ category, url, name: `${label}${index + 1}`, skus: [] }));

  const main = gallery('main', '主图', topGallery.map(addressOf));
  const detail = gallery('detail', '详情图', detailGallery.map(addressOf));
  const shown = Map.groupBy(skus, (_, index) => secured(read[index]?.thumbUrl));
  const ofSkus = gallery('sku', 'SKU图', shown.keys()).map(picture => ({
    ...picture,
    skus: (shown.get(picture.url) ?? []).map(({ id }) => id),
  }));
  // When there are too many, those at the end of the description are missed least.
  const all = [...main, ...ofSkus, ...detail];
  const over = all.length - MOST_IMAGES;
  const withoutImage = shown.get('')?.length ?? 0;
  return {
    pictures: all.slice(0, MOST_IMAGES),
    warnings: [
      ...(main.length === 0 ? ['没有读到主图。'] : []),
      ...(detail.length === 0 ? ['没有读到详情图。'] : []),
      ...(withoutImage > 0 ? [`${withoutImage} 个SKU没有读到图片。`] : []),
      ...(all.length === 0 ? ['填入后，现有图片会清空。'] : []),
      ...(elsewhere.size > 0 ? [`${elsewhere.size} 张图片不在拼多多网站上，不会带入。`] : []),
      ...(over > 0 ? [`图片最多 ${MOST_IMAGES} 张，最后 ${over} 张不会带入。`] : []),
    ],
  };
}

function addressOf({ url }: GoodsImage): string {
  return url;
}
