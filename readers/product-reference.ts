/*
 * Turns the goods read from a product page into a reference and keeps it under a token until a
 * plan asks for it. A preview checks the address, has the page read, builds the reference and
 * stores it, in that order, so a failure on the way leaves nothing behind. Missing parts don't
 * stop a preview: they become empty lists or nulls, are counted as coverage and are named in the
 * message for the seller. Only a missing product id or title is refused. The map of references
 * lives in memory and belongs to one call of create.
 */
import { text } from '../contract/payload.ts';
import type { ReviewEvidence } from '../contract/products/buyer-complaints.ts';
import { priceOf } from '../contract/products/marketplace-price.ts';
import type {
  Goods,
  GoodsSku,
  ProductReference,
  ReferenceCoverage,
  ReferencePreview,
  ReferenceSpecification,
} from '../contract/products/marketplace-product.ts';
import { keepPreview } from '../platform/preview-tokens.ts';
import { refuse } from '../platform/refusal.ts';
import { platformURL } from './product-link.ts';

/**
 * The parts that coverage is counted from. The same object goes into the reference, so the counts
 * fit what is stored.
 */
type Content = Pick<ProductReference, 'specifications' | 'reference_images' | 'reference_attributes'>;

const WARNING = '全部内容来自参考商品。参考价格不是本款成本或售价；参考品牌、资质和库存不自动采用。';

/** Pages write these for a SKU without an id. */
const NO_SKU_ID = ['undefined', 'null', '0'];

/**
 * Keeps the references that the seller has looked at, so that a plan starts with exactly what was shown. `read` reads
 * the product page at an address, with its reviews.
 */
export function create(read: (url: string) => Promise<Goods>) {
  const references = new Map<unknown, ProductReference>();

  return {
    async preview(payload: { url: string }): Promise<ReferencePreview> {
      const url = platformURL(text(payload, 'url'), true);
      const found = reference(await read(url), url);
      const { coverage, title, warning } = found;
      // With prices and main pictures missing, this gives 读取未完整：SKU价格、主图。 and the general warning
      // follows it. Without gaps it is empty and the warning stands alone.
      const gaps = coverage.missing.length > 0 ? `读取未完整：${coverage.missing.join('、')}。` : '';
      return {
        token: keepPreview(references, found),
        valid: true,
        reference: found,
        coverage,
        source: { name: `参考商品：${title}` },
        issues: [{ field: '来源', level: 'warning', message: gaps + warning }],
      };
    },

    /** A copy: the plan that gets it may change it. */
    get(token: string): ProductReference {
      const found = references.get(token);
      if (!found) throw refuse('参考商品已失效，请重新读取', 404);
      return structuredClone(found);
    },
  };
}

/** What can be learned from a product page. */
export function reference(goods: Goods, url: string): ProductReference {
  if (!goods.goodsID || !goods.goodsName)
    throw refuse('没有读到商品编号或标题，请在商品窗口打开商品页，再读取一次');
  // The id may come as a number, but reviews are matched with ===, so it has to be text from here
  // on.
  const product_id = String(goods.goodsID);
  const content = {
    specifications: (goods.skus ?? []).map(specification),
    reference_images: { main: goods.topGallery ?? [], detail: goods.detailGallery ?? [] },
    reference_attributes: goods.goodsProperty ?? [],
  };
  return {
    version: 1,
    kind: 'reference_product',
    source: { platform: '拼多多', url, product_id, captured_at: new Date().toISOString() },
    negative_reviews: reviewsOf(product_id, goods.reviewEvidence),
    title: String(goods.goodsName),
    description: String(goods.shareDesc ?? ''),
    ...content,
    warning: WARNING,
    coverage: coverageOf(content),
  };
}

/** The reviews, unless they are of another product. */
function reviewsOf(product_id: string, evidence?: ReviewEvidence): ReviewEvidence {
  // Without evidence this compares undefined with a text and falls through to the placeholder,
  // which says that reviews weren't read instead of that there are none.
  if (evidence?.product_id === product_id) return structuredClone(evidence);
  return {
    product_id,
    status: '未读取',
    tags: [],
    items: [],
    sample_count: 0,
    coverage: '尚未进入并核实差评筛选，不能用首页摘要代替',
  };
}

function specification(sku: GoodsSku): ReferenceSpecification {
  const { skuId, specs, groupPrice, thumbUrl } = sku;
  // String() turns a missing id into 'undefined' or 'null' and a zero into '0', so the one list
  // covers both absent ids and those that pages write out.
  const id = String(skuId);
  return {
    source_sku_id: NO_SKU_ID.includes(id) ? '' : id,
    values: (specs ?? []).map(({ spec_key, spec_value }) => ({
      name: String(spec_key ?? ''),
      value: String(spec_value ?? ''),
    })),
    raw_group_price: groupPrice ?? null,
    reference_price_yuan: priceOf(sku),
    image_url: thumbUrl ?? '',
  };
}

function coverageOf({ specifications, reference_images, reference_attributes }: Content): ReferenceCoverage {
  const { main, detail } = reference_images;
  const priced = specifications.filter(sku => sku.reference_price_yuan !== null);
  // Compares names and values in their order. For 大, 大, 小 there are two combinations among three
  // SKUs, so one duplicate is counted. SKUs without any values are equal to each other as well.
  const combinations = new Set(specifications.map(({ values }) => JSON.stringify(values)));
  // The keys are the words that the seller reads, and their order is that of the message. With no
  // SKUs, 0 < 0 is false, so neither prices nor duplicates are reported on top.
  const gaps = {
    SKU组合: specifications.length === 0,
    SKU价格: priced.length < specifications.length,
    主图: main.length === 0,
    详情图: detail.length === 0,
    重复SKU的区别: combinations.size < specifications.length,
  };
  return {
    stage: '商品页面数据',
    sku_count: specifications.length,
    priced_sku_count: priced.length,
    main_images: main.length,
    detail_images: detail.length,
    attribute_count: reference_attributes.length,
    sku_ids_observed: specifications.filter(sku => sku.source_sku_id).length,
    duplicate_combinations: specifications.length - combinations.size,
    images_analyzed: 0,
    limitations: ['只包含读取时商品页面提供的资料', '真实库存、全部评论、视频和逐SKU单买价未读取'],
    missing: Object.entries(gaps).flatMap(([part, missing]) => (missing ? part : [])),
  };
}
