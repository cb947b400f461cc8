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

/** Keeps the removed SKUs and their facts, so that the seller can bring them back. */
export function keepRemovedSkus(
  preparation: Preparation,
  { before, after, removed, facts }: SkuChange,
): void {
  const present = new Set(after.map(({ id }) => id));
  const places = new Map(before.map(({ id }, place) => [id, place]));
  const gone = removed.filter(({ id }) => !present.has(id));
  if (gone.some(({ id, draft_added }) => !places.has(id) && draft_added !== true))
    throw refuse('未保存追加SKU的删除记录无效', 400);

  const rows = new Map(
    before.filter(sku => !present.has(sku.id) && hasContent(sku)).map(sku => [sku.id, sku]),
  );
  const stored = new Map(before.map(sku => [sku.id, sku]));
  for (const row of usableForm({ skus: gone as DraftSku[] }).skus ?? [])
    rows.set(row.id, { ...emptySku(row.id), ...stored.get(row.id), ...row });

  const deleted_at = new Date().toISOString();
  const deleted = [...rows.values()].map(
    (row): DeletedSku => ({
      row,
      position: places.get(row.id) ?? before.length,
      facts: facts.filter(fact => isAbout(fact, row)),
      deleted_at,
    }),
  );
  const { deleted_skus = [], excluded_sku_ids = [] } = preparation;
  const codes = new Set(after.map(sku => sku.source_sku_code));
  const orphans = deleted.filter(({ row }) => !codes.has(row.source_sku_code));
  const left = preparation.facts.filter(fact => !orphans.some(({ row }) => isAbout(fact, row)));
  const back = deleted_skus.filter(({ row }) => present.has(row.id)).flatMap(entry => entry.facts);
  const isKnown = ({ id, field }: ProductFact) => left.some(fact => fact.id === id || fact.field === field);

  preparation.facts = [...left, ...back.filter(fact => !isKnown(fact))];
  preparation.deleted_skus = [
    ...deleted_skus.filter(({ row }) => !present.has(row.id) && !rows.has(row.id)),
    ...deleted,
  ];
  const excluded = new Set([...excluded_sku_ids, ...rows.keys()]);
  preparation.excluded_sku_ids = [...excluded].filter(id => !present.has(id));
}

function hasContent(sku: DraftSku): boolean {
  return CONTENT.some(key => isGiven(sku[key]));
}

function isAbout({ matrix, field }: ProductFact, { source_sku_code }: DraftSku): boolean {
  return matrix === true && field === skuFactField(source_sku_code);
}
