/*
 * Builds a new offer out of an unknown value, field by field, so that fields it doesn't name are
 * dropped. The small checks at the end either return a value of the right type or throw the same
 * refusal, and the first wrong part therefore ends the whole reading. Only sku_matrix_complete is
 * never refused: whatever isn't exactly true counts as false.
 */
import { isRecord } from '../../contract/payload.ts';
import {
  OFFER_GAPS,
  type OfferExtract,
  type OfferSku,
  type OfferTier,
} from '../../contract/sourcing/offers.ts';
import { refuse } from '../../platform/refusal.ts';
import { imageURL, offerURL } from './links.ts';

/**
 * What a page has answered about its offer, if all of it has the right form. A page can change what it is read with, and
 * with one wrong part nobody knows what the others are worth.
 */
export function checkedOffer(answer: unknown): OfferExtract {
  const offer = record(answer);
  const images = record(offer.images);
  const id = orNull(offer.id, text);
  // Null is allowed, but an id that is there must consist of digits alone, so "../1" or an empty
  // text is refused.
  if (id !== null && !/^\d+$/.test(id)) throw unusable();
  return {
    id,
    // Without what may tell who has opened it.
    url: id === null ? text(offer.url) : offerURL(text(offer.url)),
    title: orNull(offer.title, text),
    supplier: orNull(offer.supplier, text),
    category: orNull(offer.category, text),
    attributes: list(offer.attributes, attribute => {
      const { name, value } = record(attribute);
      return { name: text(name), value: text(value) };
    }),
    skus: list(offer.skus, checkedSku),
    tiers: list(offer.tiers, tier => ({ ...checkedTier(tier), label: text(record(tier).label) })),
    dropship_price: orNull(offer.dropship_price, amount),
    dropship_label: orNull(offer.dropship_label, text),
    shipping_fee: orNull(offer.shipping_fee, amount),
    shipping_label: orNull(offer.shipping_label, text),
    origin: orNull(offer.origin, text),
    images: {
      primary: list(images.primary, picture),
      detail: list(images.detail, picture),
      sku: list(images.sku, picture),
    },
    sku_matrix_complete: offer.sku_matrix_complete === true,
    missing: list(offer.missing, gap => OFFER_GAPS.find(known => known === gap) ?? fail()),
  };
}

function checkedSku(answer: unknown): OfferSku {
  const sku = record(answer);
  return {
    id: text(sku.id),
    specs: list(sku.specs, spec => {
      const { name, value } = record(spec);
      return { name: orNull(name, text), value: text(value) };
    }),
    price: orNull(sku.price, amount),
    dropship_price: orNull(sku.dropship_price, amount),
    tiers: list(sku.tiers, checkedTier),
    image: orNull(sku.image, picture),
  };
}

/**
 * Drops the label of a tier. The tiers of the offer get theirs added by the caller, those of a SKU
 * go without.
 */
function checkedTier(answer: unknown): OfferTier {
  const { min, price } = record(answer);
  return { min: amount(min), price: amount(price) };
}

function record(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : fail();
}

/**
 * An empty list passes. One wrong entry refuses the whole list instead of being left out.
 */
function list<T>(value: unknown, check: (part: unknown) => T): T[] {
  return Array.isArray(value) ? value.map(part => check(part)) : fail();
}

/**
 * Only null means that something is unknown. A field that was left out is undefined, goes on to
 * the check and fails there.
 */
function orNull<T>(value: unknown, check: (value: unknown) => T): T | null {
  return value === null ? null : check(value);
}

function text(value: unknown): string {
  return typeof value === 'string' ? value : fail();
}

/**
 * 0 passes, as free shipping needs it. NaN fails, because it isn't >= 0, and so does a price that
 * comes as text, such as "2.6".
 */
function amount(value: unknown): number {
  return typeof value === 'number' && value >= 0 ? value : fail();
}

function picture(value: unknown): string {
  return imageURL(text(value));
}

/**
 * Its type never lets it stand as the other branch of an expression without changing the type of
 * the result.
 */
function fail(): never {
  throw unusable();
}

function unusable(): Error {
  return refuse('1688页面的资料有误，没有使用。请重新采集，或换一个货源');
}
