import { usableForm } from '../../../contract/draft-form.ts';
import { type DraftSku, emptySku } from '../../../contract/drafts.ts';
import type { DeletedSku, ProductFact, RemovedSku } from '../../../contract/preparation.ts';
import { refuse } from '../../../platform/refusal.ts';
import { skuFactField } from '../../sources/sku-fact-ids.ts';
import { isGiven } from '../../sources/source-rows.ts';
import type { Preparation } from '../record.ts';

const CONTENT = ['code', 'value1', 'value2', 'image', 'price', 'source_sku_code'];

/** A product's SKUs before and after a save. */
export interface SkuChange {
  before: readonly DraftSku[];
  after: readonly DraftSku[];
  /** Those that the seller has removed, as the client last had them. */
  removed: readonly RemovedSku[];
  /** The facts before the save. */
  facts: readonly ProductFact[];
}

/** Keeps the removed SKUs and their facts. A SKU that is back in the draft gets its facts again. */
export function keepRemovedSkus(preparation: Preparation, change: SkuChange): void {
  const { deleted_skus = [], excluded_sku_ids = [] } = preparation;
  const deleted = removedSkus(change);
  const present = new Set(change.after.map(({ id }) => id));
  const codes = new Set(change.after.map(sku => sku.source_sku_code));

  const orphans = deleted.filter(({ row }) => !codes.has(row.source_sku_code));
  const left = preparation.facts.filter(fact => !orphans.some(({ row }) => isAbout(fact, row)));
  const back = deleted_skus.filter(({ row }) => present.has(row.id)).flatMap(({ facts }) => facts);
  const isKnown = ({ id, field }: ProductFact) => left.some(fact => fact.id === id || fact.field === field);
  preparation.facts = [...left, ...back.filter(fact => !isKnown(fact))];

  const kept = new Map([...deleted_skus, ...deleted].map(entry => [entry.row.id, entry]));
  preparation.deleted_skus = [...kept.values()].filter(({ row }) => !present.has(row.id));
  const excluded = new Set([...excluded_sku_ids, ...deleted.map(({ row }) => row.id)]);
  preparation.excluded_sku_ids = [...excluded].filter(id => !present.has(id));
}

/** The SKUs that a save removes. Those without any content aren't worth keeping, unless the seller has named them. */
function removedSkus({ before, after, removed, facts }: SkuChange): DeletedSku[] {
  const present = new Set(after.map(({ id }) => id));
  const places = new Map(before.map(({ id }, place) => [id, place]));
  const named = removed.filter(({ id }) => !present.has(id));
  if (named.some(({ id, draft_added }) => !places.has(id) && draft_added !== true))
    throw refuse('未保存追加SKU的删除记录无效', 400);

  const shown = usableForm({ skus: named as DraftSku[] }).skus ?? [];
  const rows = new Map(before.filter(({ id }) => !present.has(id)).map(sku => [sku.id, sku]));
  for (const row of shown) rows.set(row.id, { ...emptySku(row.id), ...rows.get(row.id), ...row });

  const deleted_at = new Date().toISOString();
  const ids = new Set(shown.map(({ id }) => id));
  return [...rows.values()]
    .filter(row => ids.has(row.id) || hasContent(row))
    .map(row => ({
      row,
      position: places.get(row.id) ?? before.length,
      facts: facts.filter(fact => isAbout(fact, row)),
      deleted_at,
    }));
}

function hasContent(sku: DraftSku): boolean {
  return CONTENT.some(key => isGiven(sku[key]));
}

function isAbout({ matrix, field }: ProductFact, { source_sku_code }: DraftSku): boolean {
  return matrix === true && field === skuFactField(source_sku_code);
}
