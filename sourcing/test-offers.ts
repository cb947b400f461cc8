/*
 * Builds offers for tests from plain defaults, `sampleOffer` taking its SKUs from `sampleSku`.
 * Fields that a test passes come last and replace a default as a whole, so a given `images` needs
 * all of its lists.
 */
import type { OfferExtract, OfferSku } from '../contract/sourcing/offers.ts';

/** A storage box in two colours that each have a price. */
export function sampleOffer(fields: Partial<OfferExtract> = {}): OfferExtract {
  return {
    id: '731245008812',
    url: 'https://detail.1688.com/offer/731245008812.html',
    title: '折叠收纳箱大号家用',
    supplier: '暖居日用品厂',
    category: '收纳箱',
    attributes: [],
    skus: [sampleSku(['透明', '小号'], { price: 2.5 }), sampleSku(['奶油白', '小号'], { price: 12 })],
    tiers: [],
    dropship_price: null,
    dropship_label: null,
    shipping_fee: 3,
    shipping_label: null,
    origin: null,
    images: { primary: [], detail: [], sku: [] },
    sku_matrix_complete: true,
    missing: [],
    ...fields,
  };
}

/** Its id follows from its values. */
export function sampleSku(values: string[], fields: Partial<OfferSku> = {}): OfferSku {
  // The values 透明 and 小号 give the id “透明-小号”, so equal values give equal ids.
  return {
    id: values.join('-'),
    specs: values.map(value => ({ name: null, value })),
    price: null,
    dropship_price: null,
    tiers: [],
    image: null,
    ...fields,
  };
}
