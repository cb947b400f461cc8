/*
 * Turns a product's listing into what a round starts from: its texts, its SKUs with their offers
 * per store, its photos, and a digest over the content. `readSource` works all of it out anew, and
 * the other steps rest on that digest. `currentSource` compares it with the one the caller sends,
 * `confirmSource` passes this check before it stores the adopted selling points, and `freeze`
 * takes the stored points only while their digest still matches. So a confirmation lapses by
 * itself when the digested content changes, and no step has to clear it.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { MOST_SELLING_POINTS } from '../../contract/limits.ts';
import { DRAFT_IMAGES, type Draft } from '../../contract/listings/drafts.ts';
import { asList, requiredText } from '../../contract/payload.ts';
import type { ProductFact } from '../../contract/products/preparation.ts';
import { trimmed } from '../../contract/readiness/draft-parts.ts';
import type { RoundSource } from '../../contract/rounds/source.ts';
import { writtenDigest } from '../../platform/digest.ts';
import type { Kind, Records } from '../database.ts';
import { previewFile } from '../drafts/previews.ts';
import { readProductDraft } from '../drafts/records.ts';
import { FEATURE_FIELD, sellingPoints } from '../drafts/selling-points.ts';
import { type NamedSku, PLAIN, skuNames, TOPICS, topicOf } from '../drafts/words-from-facts.ts';
import { notFound, refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { offersOf, storeNames, storesOf } from './round-stores.ts';

/** The source whose selling points the seller has adopted last, by product. */
const CONFIRMED: Kind<{ source_digest: string; selling_points: string[] }> = { name: 'round_sources' };

/**
 * `freeze` keeps the first main photos, in the order of the draft's assets. The digest covers all
 * main photos, so a change to the fourth one also makes a confirmation lapse.
 */
const MOST_REFERENCES = 3;

/** The listing that a product was published from. */
export function productDraft(records: Records, payload: object): Draft {
  const draft = readProductDraft(records, requiredText(payload, 'parent_record_id'));
  if (!draft) throw notFound();
  return draft;
}

/**
 * Stores nothing. What a listing lacks is named in `blockers` instead of thrown, so an incomplete
 * product still gets an answer; `freeze` is where it is refused.
 */
export function readSource(payload: object, { root, records }: Sidecar): RoundSource {
  const { id, code, form, assets } = productDraft(records, payload);
  const store_record_ids = storesOf(payload);
  const stores = storeNames(store_record_ids, records);
  const title = trimmed(form.title);
  // The digest sees these fields and no others: a new SKU image, for example, leaves it as it was.
  const skus = (form.skus ?? []).map(({ id, code, value1, value2, price, stock }) => ({
    id,
    code,
    value1,
    value2,
    price,
    stock,
  }));
  const photos = assets.filter(({ category }) => category === 'main');
  const facts = factsOf(form.attributes).filter(speaksForProduct);
  const told = sellingPoints({ name: title, facts, skus, wanted: [] });
  // Everything in here enters the digest and is also spread into the answer. With a further field,
  // digests come out differently, and stored confirmations no longer match.
  const content = {
    title,
    product_code: code,
    description: trimmed(form.description),
    selling_points: generalPoints(told, skus),
    skus,
  };
  // The previews come later than the photos, and say nothing new.
  const source_digest = writtenDigest({ ...content, photos: photos.map(({ sha256 }) => sha256) });
  // Offers are added after the digest, since they depend on the stores in the payload. The same
  // product thus has one digest, whichever stores are chosen.
  const offered = skus.map(sku => ({ ...sku, offers: offersOf(sku, form, stores) }));
  // `every` holds for an empty list: a listing without SKUs is told that "SKU" is missing, but not
  // "价格" as well.
  const blockers = [
    ...(title ? [] : ['标题']),
    ...(photos.length > 0 ? [] : ['主图']),
    ...(skus.length > 0 ? [] : ['SKU']),
    ...(offered.every(({ offers }) => offers.every(({ price }) => price)) ? [] : ['价格']),
  ];
  return {
    blockers,
    source_digest,
    confirmation_required: confirmedOf(records, payload)?.source_digest !== source_digest,
    store_record_ids,
    extraction: { status: 'completed', error: '', can_reextract: false },
    images: photos.map(({ file }) => {
      const path = `${DRAFT_IMAGES}/${id}/${file}`;
      return existsSync(join(root, previewFile(path))) ? previewFile(path) : path;
    }),
    ...content,
    skus: offered,
  };
}

/** They are written on images, which stand for all SKUs: "奶油味" isn't true of the plain one. */
export function generalPoints(points: { text: string }[], skus: NamedSku[]): string[] {
  const { isGeneral } = skuNames(skus);
  // One point can hold several statements, and each is judged by itself: of "奶油味；颗颗饱满", the second
  // half stays if only the first belongs to a single SKU. Points with nothing left go before the
  // cut, so they take no place from others.
  const general = points.map(({ text }) => text.split('；').filter(isGeneral).join('；')).filter(Boolean);
  return general.slice(0, MOST_SELLING_POINTS);
}

export function confirmSource(payload: object, sidecar: Sidecar): { blockers: string[] } {
  const { blockers, source_digest } = currentSource(payload, sidecar);
  // An empty list is a choice too: `freeze` then keeps no points, rather than going back to those
  // from the facts.
  const selling_points = asList(Object(payload).selling_points)
    .filter(point => typeof point === 'string')
    .slice(0, MOST_SELLING_POINTS);
  sidecar.records.write(CONFIRMED, requiredText(payload, 'parent_record_id'), {
    source_digest,
    selling_points,
  });
  return { blockers };
}

/** Refuses when the product isn't any more what the seller has seen. */
export function currentSource(payload: object, sidecar: Sidecar): RoundSource {
  const source = readSource(payload, sidecar);
  if (requiredText(payload, 'source_digest') !== source.source_digest)
    throw refuse('商品资料有改动，请重新核对后再生成', 'source_outdated');
  return source;
}

/** What a new round keeps of its product. */
export function freeze(payload: object, sidecar: Sidecar) {
  const { records } = sidecar;
  const { blockers, source_digest, title, product_code, selling_points } = readSource(payload, sidecar);
  if (blockers.length > 0) throw refuse(`资料不完整：${blockers.join('；')}`, 'incomplete');
  const draft = productDraft(records, payload);
  // The draft's id goes along because a photo's path is made of it and the file name.
  const references = draft.assets
    .filter(({ category }) => category === 'main')
    .slice(0, MOST_REFERENCES)
    .map(({ id, file, sha256, name }) => ({ asset_id: id, draft_id: draft.id, file, sha256, name }));
  const confirmed = confirmedOf(records, payload);
  const adopted = confirmed?.source_digest === source_digest ? confirmed.selling_points : selling_points;
  return {
    draft,
    source: { source_digest, title, product_code, selling_points: adopted, references },
  };
}

function confirmedOf(records: Records, payload: object) {
  return records.read(CONFIRMED, requiredText(payload, 'parent_record_id'));
}

/** Whether a fact is worth a line on an image: "领型：圆领" isn't, but "扭矩：60N·m" and "口感：脆甜多汁" are. */
function speaksForProduct(fact: ProductFact): boolean {
  if (PLAIN.test(fact.value)) return false;
  const topic = topicOf(fact);
  // The value must say something by itself unless the field is one for features: "60N·m" passes by
  // its digit and "脆甜多汁" by four Han characters in a row, while "圆领" has neither.
  if (topic === 'feature') return FEATURE_FIELD.test(fact.field) || /\d|\p{Script=Han}{4}/u.test(fact.value);
  return TOPICS.some(known => known === topic);
}

/** What the attributes of a listing say about its product. */
export function factsOf(attributes: Draft['form']['attributes']): ProductFact[] {
  // The id is the name as written, not trimmed, so two attributes of the same name share an id.
  return (attributes ?? []).map(({ name, value }) => ({
    id: name,
    field: trimmed(name),
    value: trimmed(value),
    source: '商品属性',
    status: 'confirmed',
  }));
}
