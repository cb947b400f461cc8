import { asList, asText, isRecord } from '../../contract/payload.ts';
import type {
  Goods,
  GoodsImage,
  GoodsProperty,
  GoodsSku,
} from '../../contract/products/marketplace-product.ts';
import { refuse } from '../../platform/refusal.ts';

const FAULTS: Record<string, string> = {
  large: '商品页面数据过大',
  damaged: '商品页面的数据已损坏，没有读到资料。请稍后重新读取，或直接填写商品资料',
};

/**
 * What a page has answered, as far as it has the right form. A product without a number or a title of its own isn't used.
 * Undefined when the page has no product.
 */
export function checkedGoods(found: unknown): Goods | undefined {
  if (!isRecord(found)) return undefined;
  const fault = FAULTS[String(found.fault)];
  if (fault) throw refuse(fault);
  const { goodsID, goodsName, shareDesc } = found;
  if (!isText(goodsID) || !/^\d+$/.test(goodsID) || !isText(goodsName)) throw unusable();
  return {
    goodsID,
    goodsName,
    shareDesc: isText(shareDesc) ? shareDesc : '',
    categoryIds: asList(found.categoryIds).filter(isText),
    topGallery: images(found.topGallery),
    detailGallery: images(found.detailGallery),
    skus: asList(found.skus).map(checkedSku),
    goodsProperty: asList(found.goodsProperty).flatMap(checkedProperty),
  };
}

/** A SKU with a part that can't be read might be taken for another one. */
function checkedSku(sku: unknown): GoodsSku {
  if (!isRecord(sku)) throw unusable();
  const { skuId, thumbUrl, groupPrice, isOnsale, specs } = sku;
  return {
    skuId: isText(skuId) ? skuId : '',
    thumbUrl: isText(thumbUrl) ? thumbUrl : '',
    groupPrice: isWritten(groupPrice) ? groupPrice : null,
    isOnsale,
    specs: asList(specs).map(spec => {
      if (!isRecord(spec)) throw unusable();
      return { spec_key: specText(spec.spec_key), spec_value: specText(spec.spec_value) };
    }),
  };
}

/** Sizes may be numbers. Whoever uses the SKU says when one of its texts is missing. */
function specText(found: unknown = ''): string {
  if (found !== null && !isWritten(found)) throw unusable();
  return asText(found);
}

function checkedProperty(property: unknown): GoodsProperty[] {
  if (!isRecord(property) || !isText(property.key)) return [];
  return [{ key: property.key, values: asList(property.values).filter(isWritten).map(asText) }];
}

function images(found: unknown): GoodsImage[] {
  return asList(found).flatMap(image => (isRecord(image) && isText(image.url) ? { url: image.url } : []));
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

/** Some pages write a size such as 38 as a number. */
function isWritten(value: unknown): value is string | number {
  return isText(value) || typeof value === 'number';
}

function unusable(): Error {
  return refuse('商品页面的资料有误，没有使用。请直接填写商品资料');
}
